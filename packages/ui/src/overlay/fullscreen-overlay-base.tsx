import { Dialog } from 'radix-ui';
import {
  type ComponentProps,
  type CSSProperties,
  type ReactNode,
  useEffect,
  useRef,
  useState,
  type WheelEvent,
} from 'react';
import { stripAnsi } from '../code/ansi.ts';
import { usePlatform } from '../context/platform.tsx';
import { cn } from '../lib/cn.ts';
import { isComposing } from '../lib/composition.ts';
import { stripErrorTags } from '../tools/activity.ts';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { OverlayHeader, type OverlayHeaderProps } from './overlay-header.tsx';

interface OverlayError {
  label: string;
  message: string;
}

export interface FullscreenOverlayBaseProps extends OverlayHeaderProps {
  isOpen: boolean;
  error?: OverlayError;
  /** The dialog's name for a screen reader. */
  accessibleTitle?: string;
  className?: string;
  style?: CSSProperties;
  children?: ReactNode;
}

/**
 * The number of open overlays. They hide the window's own buttons, which must appear again only when the last overlay
 * closes.
 */
let openCount = 0;

/** A dialog that covers the whole window. It has a header only if one of the header's properties is set. */
export function FullscreenOverlayBase({ isOpen, ...props }: FullscreenOverlayBaseProps) {
  return isOpen && <OpenOverlay {...props} />;
}

function OpenOverlay({
  error,
  accessibleTitle,
  className,
  style,
  children,
  ...header
}: Omit<FullscreenOverlayBaseProps, 'isOpen'>) {
  const { onClose, typeBadge, filePath, title, subtitle, headerActions, copyContent } = header;
  const hasHeader = [typeBadge, filePath, title, subtitle, headerActions, copyContent].some(Boolean);
  const { onSetTrafficLightsVisible } = usePlatform();
  const [opener] = useState(() => document.activeElement);
  const body = useRef<HTMLDivElement>(null);

  useEffect(() => {
    if (openCount++ === 0) onSetTrafficLightsVisible?.(false);
    return () => {
      if (--openCount === 0) onSetTrafficLightsVisible?.(true);
    };
  }, [onSetTrafficLightsVisible]);

  const moveFocus = (event: Event, target: Element | null) => {
    event.preventDefault();
    if (target instanceof HTMLElement) target.focus({ preventScroll: true });
  };

  return (
    <Dialog.Root open onOpenChange={() => onClose()}>
      <Dialog.Portal>
        <Dialog.Content
          aria-describedby={undefined}
          className={cn(
            'fullscreen-overlay-background fixed inset-0 z-fullscreen overflow-hidden bg-foreground-3 text-foreground outline-hidden',
            className,
          )}
          style={style}
          // Focuses the scrolling content, so that the keys scroll it and do not reach the page behind the dialog.
          onOpenAutoFocus={(event) =>
            moveFocus(event, body.current?.querySelector('[data-scrolls-itself]') ?? body.current)
          }
          onCloseAutoFocus={(event) => moveFocus(event, document.activeElement === document.body ? opener : null)}
          onEscapeKeyDown={(event) => isComposing(event) && event.preventDefault()}
          // A click outside does not close the dialog, because only toasts and other dialogs are there.
          onInteractOutside={(event) => event.preventDefault()}
        >
          <Dialog.Title className="sr-only">{accessibleTitle ?? typeBadge?.label ?? 'Overlay'}</Dialog.Title>
          <div className="flex h-full flex-col">
            {hasHeader && <OverlayHeader {...header} />}
            <OverlayBody ref={body} error={error} tabIndex={hasHeader ? 0 : -1}>
              {children}
            </OverlayBody>
          </div>
        </Dialog.Content>
      </Dialog.Portal>
    </Dialog.Root>
  );
}

/**
 * The part of an overlay below the header. It scrolls long content and centres short content. A child with
 * `data-scrolls-itself` fills this part and scrolls by itself. A child with `data-scrolls-itself="inline"` scrolls by
 * itself too, but does not fill it.
 */
export function OverlayBody({ error, children, ...props }: { error?: OverlayError } & ComponentProps<'div'>) {
  return (
    <div
      tabIndex={-1}
      className="mask-fade-y min-h-0 flex-1 scroll-pt-[24px] overflow-y-auto py-[24px] outline-hidden"
      onWheel={scrollFromBeside}
      {...props}
    >
      <div className="flex min-h-full flex-col justify-center has-[[data-scrolls-itself=true]]:h-full">
        {error && (
          <div className="px-6 pb-4">
            <OverlayErrorBanner {...error} />
          </div>
        )}
        <ErrorBoundary name="Overlay">{children}</ErrorBoundary>
      </div>
    </div>
  );
}

/** Lets the mouse wheel scroll a narrow card even if the pointer is beside the card. */
function scrollFromBeside({ currentTarget, target, deltaY, ctrlKey }: WheelEvent<HTMLElement>): void {
  const scroller = currentTarget.querySelector('[data-scrolls-itself]');
  const isBeside = target instanceof Node && currentTarget.contains(target) && !scroller?.contains(target);
  const scrollsAlready = currentTarget.scrollHeight > currentTarget.clientHeight;
  if (isBeside && !scrollsAlready && !ctrlKey) scroller?.scrollBy({ top: deltaY });
}

export function OverlayErrorBanner({ label, message }: OverlayError) {
  return (
    <div
      role="alert"
      className="mx-auto w-full max-w-[850px] rounded-[12px] border border-destructive/15 bg-destructive/5 px-5 py-3 text-destructive-text select-text"
    >
      <div className="mb-1 text-[12px] font-semibold opacity-70">{label}</div>
      <div className="max-h-[200px] overflow-y-auto font-mono text-[13px] wrap-anywhere whitespace-pre-wrap">
        {stripAnsi(message)}
      </div>
    </div>
  );
}

export function failure(label: string, message?: string): OverlayError | undefined {
  return message ? { label, message } : undefined;
}

/**
 * Whether an overlay has to show this content below its error. Often there is none, or it only repeats the error,
 * because a failed tool call returns its error as the result.
 */
export function addsToError(content: string, error?: string): boolean {
  return !error || !['', error.trim()].includes(stripErrorTags(content));
}
