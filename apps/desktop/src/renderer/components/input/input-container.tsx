import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { AnimatePresence, motion, useIsPresent } from 'motion/react';
import { useEffect, useImperativeHandle, useLayoutEffect, useRef, useState, type ReactNode, type Ref } from 'react';
import { ReturnsToComposer } from '@/components/ui/returns-to-composer.tsx';
import type { FreeFormInputProps } from './composer-props.ts';
import { FreeFormInput } from './free-form-input.tsx';
import { StructuredInput, type StructuredInputState, type StructuredResponse } from './requests/structured-input.tsx';
import type { RichTextInputHandle } from './rich-text-input.tsx';
import { UltrathinkGlow } from './ultrathink-glow.tsx';
import { TRANSITION, useHeightTransition } from './use-height-transition.ts';

export type { StructuredInputState, StructuredResponse };

export interface InputContainerProps extends Omit<FreeFormInputProps, 'inputRef' | 'unstyled'> {
  /** A request from the agent. Its form replaces the composer. */
  structuredInput?: StructuredInputState;
  /** `request` is the request that the user has answered. */
  onStructuredResponse?(response: StructuredResponse, request: StructuredInputState['data']): void;
  textareaRef?: Ref<RichTextInputHandle | null>;
  /** The difference is in pixels, and positive if the box grows. */
  onAnimatedHeightChange?(difference: number): void;
}

/**
 * A form appears only after the user has typed nothing for this long. An earlier form would receive the rest of the
 * word.
 */
const TYPING_PAUSE_MS = 1000;

/** The box at the bottom of a chat. The composer stays behind a form, so that its state is not lost. */
export function InputContainer(props: InputContainerProps) {
  const { structuredInput: request, onStructuredResponse, textareaRef, onAnimatedHeightChange, ...composer } = props;
  const [isTyping, noteTyping] = useIsTyping();
  const structuredInput = isTyping ? undefined : request;
  const box = useRef<HTMLDivElement>(null);
  const field = useRef<RichTextInputHandle>(null);
  const draftId = composer.draftId ?? composer.sessionId;
  const requestId = structuredInput?.data.requestId;
  const isBarOnly = composer.compactMode && composer.isProcessing;

  useImperativeHandle<RichTextInputHandle | null, RichTextInputHandle | null>(textareaRef, () => field.current);
  useHeightTransition(box, `${requestId} ${isBarOnly}`, onAnimatedHeightChange);

  // When a form replaces the composer or disappears again, moves the focus to the one that is visible now. A form gets
  // the focus as a whole, so that no key can answer it by accident.
  useLayoutEffect(() => {
    const focused = document.activeElement;
    if (!box.current?.contains(focused) || !focused?.closest('[inert]')) return;
    if (requestId === undefined) field.current?.focus();
    else box.current.querySelector<HTMLElement>('[data-slot=request]:not([inert])')?.focus({ preventScroll: true });
  }, [requestId]);

  return (
    <div ref={box} className="input-container relative overflow-clip rounded-[12px] bg-background shadow-middle">
      <UltrathinkGlow enabled={composer.ultrathinkEnabled ?? false} />
      <div
        inert={structuredInput !== undefined}
        onInput={noteTyping}
        className={cn(
          'inset-x-0 bottom-0 transition-opacity duration-250',
          structuredInput ? 'absolute opacity-0' : 'relative',
        )}
      >
        <ReturnsToComposer>
          <FreeFormInput key={draftId} {...composer} inputRef={field} unstyled />
        </ReturnsToComposer>
      </div>
      <AnimatePresence initial={false}>
        {structuredInput && (
          <RequestLayer key={requestId}>
            <StructuredInput
              state={structuredInput}
              onResponse={(response) => onStructuredResponse?.(response, structuredInput.data)}
              unstyled
            />
          </RequestLayer>
        )}
      </AnimatePresence>
    </div>
  );
}

/** Returns whether the user is typing, and a function to call at each edit. Typing counts as ended after a pause. */
function useIsTyping() {
  const [isTyping, setIsTyping] = useState(false);
  const timer = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);

  function noteTyping() {
    clearTimeout(timer.current);
    timer.current = window.setTimeout(() => setIsTyping(false), TYPING_PAUSE_MS);
    setIsTyping(true);
  }
  return [isTyping, noteTyping] as const;
}

function RequestLayer({ children }: { children: ReactNode }) {
  const isPresent = useIsPresent();
  return (
    <motion.div
      data-slot="request"
      inert={!isPresent}
      tabIndex={-1}
      initial={{ opacity: 0 }}
      animate={{ opacity: 1 }}
      exit={{ opacity: 0 }}
      transition={TRANSITION}
      className={cn('inset-x-0 top-0 outline-none', isPresent ? 'relative' : 'absolute')}
    >
      {children}
    </motion.div>
  );
}
