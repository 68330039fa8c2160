import { FullscreenOverlayBase } from '@zorva-agent/ui/overlay/fullscreen-overlay-base.tsx';
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { useRegisterModal } from '@/context/modal.tsx';
import { overlayFadeIn } from '@/lib/animations.ts';
import { AskBeforeProvider, useTypedText } from './typed-text.ts';

interface StepOverlayProps {
  /** For screen readers. */
  title: string;
  onClose: () => void;
  /** While this is true, the overlay cannot be closed. */
  isBusy?: boolean;
  children: ReactNode;
}

/** Covers the window and shows a step in the middle. Before it closes, it asks whether to discard typed text. */
export function StepOverlay({ title, onClose, isBusy, children }: StepOverlayProps) {
  const { onInput, askBefore } = useTypedText();
  const close = () => isBusy || askBefore(onClose);
  useRegisterModal(true, close);
  return (
    <FullscreenOverlayBase
      isOpen
      accessibleTitle={title}
      onClose={close}
      className="starting:opacity-0"
      style={overlayFadeIn}
    >
      <div className="flex justify-center px-6" onInput={onInput}>
        <AskBeforeProvider value={askBefore}>{children}</AskBeforeProvider>
      </div>
      <Button
        variant="ghost"
        size="icon"
        aria-label="Close"
        title="Close (Esc)"
        disabled={isBusy}
        className="fixed top-[24px] right-[24px] size-8 bg-background shadow-minimal"
        onClick={close}
      >
        <X />
      </Button>
    </FullscreenOverlayBase>
  );
}
