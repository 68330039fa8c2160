import { createContext, type FormEvent, useContext, useRef } from 'react';
import { confirm } from '@/components/ui/confirm.tsx';

/** Calls `leave`. Asks first when a field still has text that the user has typed. */
type AskBefore = (leave: () => void) => void;

const AskBeforeContext = createContext<AskBefore>((leave) => leave());

export const AskBeforeProvider = AskBeforeContext.Provider;

/** For a button that takes the step away. */
export function useAskBefore(): AskBefore {
  return useContext(AskBeforeContext);
}

/** For the element around the steps, which passes `askBefore` on to their buttons. */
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
