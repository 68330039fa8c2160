import { Dialog } from 'radix-ui';
import { type ReactNode, useSyncExternalStore } from 'react';
import { cn } from '../lib/cn.ts';
import { isComposing } from '../lib/composition.ts';
import { watchWindowSize } from '../lib/watch-window-size.ts';

export const OVERLAY_LAYOUT = {
  /**
   * Wider than any real window, so that previews always cover the window. With a lower value, they open as a box in
   * wide windows.
   */
  modalBreakpoint: 99_999,
  modalMaxWidth: 1100,
  modalMaxHeightPercent: 85,
  modalBackdropClass: 'bg-black/50',
} as const;

export function useOverlayMode(): 'modal' | 'fullscreen' {
  return useSyncExternalStore(watchWindowSize, () =>
    window.innerWidth >= OVERLAY_LAYOUT.modalBreakpoint ? 'modal' : 'fullscreen',
  );
}

/** A box in the middle of the window. Escape or a click outside closes it. */
export function ModalOverlay({ name, onClose, children }: { name: string; onClose: () => void; children: ReactNode }) {
  const { modalBackdropClass, modalMaxWidth, modalMaxHeightPercent } = OVERLAY_LAYOUT;
  return (
    <Dialog.Root open onOpenChange={() => onClose()}>
      <Dialog.Portal>
        <Dialog.Overlay className={cn('fixed inset-0 z-modal flex items-center justify-center', modalBackdropClass)}>
          <Dialog.Content
            aria-describedby={undefined}
            className="w-[90vw] overflow-hidden rounded-[16px] bg-background text-foreground shadow-strong outline-hidden"
            style={{ maxWidth: modalMaxWidth, height: `${modalMaxHeightPercent}vh` }}
            onEscapeKeyDown={(event) => isComposing(event) && event.preventDefault()}
          >
            <Dialog.Title className="sr-only">{name}</Dialog.Title>
            {children}
          </Dialog.Content>
        </Dialog.Overlay>
      </Dialog.Portal>
    </Dialog.Root>
  );
}
