/*
 * Styles Radix's dialog parts and manages where the focus goes when a dialog closes.
 * `DialogContent` brings its own portal and overlay, so callers place it directly inside `Dialog`.
 * It remembers the focused element on opening and uses it on closing if nothing else has taken the
 * focus.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { X } from 'lucide-react';
import { Dialog as Primitive } from 'radix-ui';
import { type ComponentProps, useRef } from 'react';
import { returnToComposer } from '@/lib/window-events.ts';
import { styled } from './styled.tsx';

export const Dialog = Primitive.Root;
export const DialogPortal = Primitive.Portal;
export const DialogTrigger = styled(Primitive.Trigger, 'dialog-trigger');
export const DialogClose = styled(Primitive.Close, 'dialog-close');
export const DialogOverlay = styled(Primitive.Overlay, 'dialog-overlay', 'fixed inset-0 z-modal bg-black/50');
export const DialogHeader = styled('div', 'dialog-header', 'flex flex-col gap-2 text-center sm:text-left');
export const DialogFooter = styled('div', 'dialog-footer', 'flex flex-col-reverse gap-2 sm:flex-row sm:justify-end');
export const DialogTitle = styled(Primitive.Title, 'dialog-title', 'text-lg leading-snug font-semibold');
export const DialogDescription = styled(
  Primitive.Description,
  'dialog-description',
  'text-sm leading-relaxed text-muted-foreground',
);

/**
 * `className` only reaches the panel, so a caller that raises the dialog above other layers must
 * raise the overlay too, through `overlayClassName`.
 */
export function DialogContent({
  showCloseButton = true,
  overlayClassName,
  className,
  children,
  onOpenAutoFocus,
  ...props
}: ComponentProps<typeof Primitive.Content> & { showCloseButton?: boolean; overlayClassName?: string }) {
  // Kept in a ref because it is only read while closing and must not cause a render.
  const opener = useRef<Element>(null);
  return (
    <DialogPortal>
      <DialogOverlay className={overlayClassName} />
      <Primitive.Content
        data-slot="dialog-content"
        className={cn(
          'popover-styled fixed top-1/2 left-1/2 z-modal grid w-[calc(100%-2rem)] -translate-1/2 grid-cols-1 gap-4 rounded-xl p-6 outline-hidden sm:max-w-lg',
          className,
        )}
        onOpenAutoFocus={(event) => {
          // Radix sends this event before it moves the focus into the dialog, so the active
          // element is still the one outside. It is read before the caller's handler, which may
          // move the focus itself.
          opener.current = document.activeElement;
          onOpenAutoFocus?.(event);
        }}
        // By default, only a `DialogTrigger` gets the focus back, and no dialog has one.
        onCloseAutoFocus={(event) => {
          // Goes first, so that the check below sees whether this call has already moved the
          // focus.
          returnToComposer(event);
          // The body is active if no element has the focus. The `instanceof` check also covers
          // `null`, when no opener was recorded.
          if (document.activeElement === document.body && opener.current instanceof HTMLElement) opener.current.focus();
        }}
        {...props}
      >
        {children}
        {showCloseButton && (
          <DialogClose className="focus-ring absolute top-3 right-3 rounded-md p-1 opacity-70 transition-opacity hover:opacity-100">
            <X className="size-4" />
            <span className="sr-only">Close</span>
          </DialogClose>
        )}
      </Primitive.Content>
    </DialogPortal>
  );
}
