import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import { FullscreenOverlayBase, type FullscreenOverlayBaseProps, OverlayBody } from './fullscreen-overlay-base.tsx';
import { ModalOverlay, useOverlayMode } from './modal-overlay.tsx';
import { OverlayHeader } from './overlay-header.tsx';

/** The properties that every overlay has. */
export interface OverlayProps {
  isOpen: boolean;
  onClose: () => void;
  /** Shows the overlay as a box inside the page, even if `isOpen` is false. */
  embedded?: boolean;
}

export function PreviewOverlay({ embedded, ...props }: OverlayProps & FullscreenOverlayBaseProps) {
  const mode = useOverlayMode();
  if (embedded) return <PreviewBox {...props} className={cn('rounded-[12px] border', props.className)} />;
  if (mode === 'fullscreen') return <FullscreenOverlayBase {...props} />;
  return (
    props.isOpen && (
      <ModalOverlay name={props.accessibleTitle ?? props.typeBadge?.label ?? 'Overlay'} onClose={props.onClose}>
        <PreviewBox {...props} />
      </ModalOverlay>
    )
  );
}

function PreviewBox({ error, children, className, ...header }: FullscreenOverlayBaseProps) {
  return (
    <div className={cn('flex size-full flex-col overflow-hidden bg-foreground-3', className)}>
      <OverlayHeader {...header} />
      <OverlayBody error={error}>{children}</OverlayBody>
    </div>
  );
}

export const OVERLAY_CARD = 'overflow-hidden rounded-[14px] bg-background shadow-strong';
/** The usual width of a card. Wider content makes the card wider, up to the width of the window. */
export const FIT_CONTENT = 'w-fit max-w-full min-w-[min(850px,100%)]';

/** The card in the middle of an overlay. */
export function ContentFrame({
  title,
  fitContent,
  children,
}: {
  title: string;
  fitContent?: boolean;
  children: ReactNode;
}) {
  return (
    <div className="flex min-h-0 justify-center px-6">
      <div
        className={cn(
          OVERLAY_CARD,
          'grid min-h-[320px] grid-cols-[minmax(0,1fr)] grid-rows-[auto_1fr]',
          fitContent ? FIT_CONTENT : 'w-full max-w-[850px]',
        )}
      >
        <div className="border-b py-2.5 text-center text-[12px] font-semibold tracking-wider text-foreground/30 select-none">
          {title}
        </div>
        {children}
      </div>
    </div>
  );
}
