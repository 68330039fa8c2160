import { createContext, type FormEvent, useContext, useRef } from 'react';
import { confirm } from '@/components/ui/confirm.tsx';

/** Calls `leave`. If a field still contains text that the user has typed, first asks the user whether to discard it. */
type AskBefore = (leave: () => void) => void;

const AskBeforeContext = createContext<AskBefore>((leave) => leave());

export const AskBeforeProvider = AskBeforeContext.Provider;

/** Returns the function that a button must call to leave the step. */
export function useAskBefore(): AskBefore {
  return useContext(AskBeforeContext);
}

/**
 * Remembers the fields in which the user has typed. The element around the steps must handle `onInput`, and pass
 * `askBefore` on to the buttons inside the steps.
 */
export function useTypedText() {
  const typedIn = useRef(new Set<HTMLInputElement>());
  return {
    onInput: ({ target }: FormEvent) => void (target instanceof HTMLInputElement && typedIn.current.add(target)),
    askBefore(leave: () => void): void {
      const hasText = [...typedIn.current].some((field) => field.isConnected && field.value.trim());
      if (!hasText) return leave();
      const question = { title: '入力した内容を破棄しますか？', confirmLabel: '破棄', isDestructive: true };
      void confirm(question).then((isConfirmed) => isConfirmed && leave());
    },
  };
}
