import { FullscreenOverlayBase } from '@zorva-agent/ui/overlay/fullscreen-overlay-base.tsx';
import { X } from 'lucide-react';
import { type ReactNode, useRef } from 'react';
import { Button } from '@/components/ui/button.tsx';
import { confirm } from '@/components/ui/confirm.tsx';
import { useRegisterModal } from '@/context/modal.tsx';
import { overlayFadeIn } from '@/lib/animations.ts';

interface StepOverlayProps {
  /** For a screen reader. */
  title: string;
  onClose: () => void;
  /** Nothing closes it meanwhile. */
  isBusy?: boolean;
  children: ReactNode;
}

/** Covers the window, with a step in its middle. Asks before it takes away what was typed. */
export function StepOverlay({ title, onClose, isBusy, children }: StepOverlayProps) {
  const typedIn = useRef(new Set<HTMLInputElement>());

  async function close() {
    if (isBusy) return;
    const hasText = [...typedIn.current].some((field) => field.isConnected && field.value.trim());
    const question = { title: '入力した内容を破棄しますか？', confirmLabel: '破棄', isDestructive: true };
    if (!hasText || (await confirm(question))) onClose();
  }

  useRegisterModal(true, close);
  return (
    <FullscreenOverlayBase
      isOpen
      accessibleTitle={title}
      onClose={close}
      className="starting:opacity-0"
      style={overlayFadeIn}
    >
      <div
        className="flex justify-center px-6"
        onInput={({ target }) => target instanceof HTMLInputElement && typedIn.current.add(target)}
      >
        {children}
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
