/*
 * Provides the shared building blocks of the steps: the window frame, the layout with heading and
 * actions, the buttons, notes, errors and links, and a hook for the focus. `StepFrame` listens for
 * typing in the fields below it and hands `askBefore` down through a context, from which
 * `BackButton` takes it, so steps need not pass it on.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { ExternalLink } from 'lucide-react';
import { type ComponentProps, type ReactNode, useEffect, useRef } from 'react';
import { ZorvaAgentsSymbol } from '@/components/icons/zorva-agents-symbol.tsx';
import { Button, type ButtonProps } from '@/components/ui/button.tsx';
import { styled } from '@/components/ui/styled.tsx';
import { handleOpenUrl } from '@/hooks/useLinkInterceptor.ts';
import { AskBeforeProvider, useAskBefore, useTypedText } from './typed-text.ts';

/**
 * With `justify-center-safe`, a step that is higher than the window starts at the top instead of
 * being centred, which would put its upper part out of reach of scrolling.
 */
const Frame = styled(
  'main',
  'step-frame',
  'flex h-screen flex-col items-center justify-center-safe overflow-y-auto bg-foreground-2 p-6',
);

/** The frame of a window that shows nothing but one step. */
export function StepFrame({ children, ...props }: ComponentProps<'main'>) {
  // Input events bubble, so one listener on the frame covers the fields of whichever step is
  // shown.
  const { onInput, askBefore } = useTypedText();
  return (
    <Frame onInput={onInput} {...props}>
      <AskBeforeProvider value={askBefore}>{children}</AskBeforeProvider>
    </Frame>
  );
}

interface StepFormLayoutProps {
  title: string;
  description?: ReactNode;
  /** Usually a `StepIcon`. */
  icon?: ReactNode;
  actions?: ReactNode;
  /** Shown below the buttons. */
  footer?: ReactNode;
  children?: ReactNode;
  className?: string;
}

export function StepFormLayout({
  title,
  description,
  icon,
  actions,
  footer,
  children,
  className,
}: StepFormLayoutProps) {
  // A child can be an element that renders nothing, as `OAuthConnect` does without an error.
  // `empty:hidden` then removes the wrapper, which would otherwise add a second gap.
  return (
    <section
      className={cn(
        'flex w-[28rem] max-w-full shrink-0 flex-col items-center gap-6',
        'transition-opacity duration-300 starting:opacity-0',
        className,
      )}
    >
      {icon}
      <StepHeader title={title} description={description} />
      {children && <div className="flex w-full flex-col gap-4 empty:hidden">{children}</div>}
      {actions && <StepActions>{actions}</StepActions>}
      {footer}
    </section>
  );
}

export function StepHeader({ title, description }: { title: string; description?: ReactNode }) {
  // `auto-phrase` lets browsers that support it break Japanese text between phrases instead of
  // inside them.
  return (
    <header className="text-center [word-break:auto-phrase]">
      <h1 className="text-xl font-semibold tracking-tight">{title}</h1>
      {description && <p className="mt-2 text-sm leading-relaxed text-balance text-muted-foreground">{description}</p>}
    </header>
  );
}

/**
 * `:where` has no specificity, so a size class on the icon itself wins. `ProductIcon` relies on
 * this for its 40px symbol, where the default is 32px.
 */
export const StepIcon = styled(
  'div',
  'step-icon',
  'flex size-[64px] items-center justify-center [:where(&>svg)]:size-[32px]',
);

export function ProductIcon() {
  return (
    <StepIcon className="rounded-[18px] bg-background text-accent shadow-middle">
      {/* Moves the symbol, because it is not in the middle of its own box. */}
      <ZorvaAgentsSymbol className="size-[40px] translate-x-[8%] -translate-y-[4%]" />
    </StepIcon>
  );
}

export const StepActions = styled('div', 'step-actions', 'flex w-full justify-center gap-3');

/**
 * Buttons share the row equally, and a single one grows to 320px at most.
 */
const STEP_BUTTON = 'h-10 max-w-[320px] flex-1 rounded-lg';

/**
 * The handler gets no click event, because `askBefore` decides whether and when it runs.
 */
interface BackButtonProps extends Omit<ButtonProps, 'onClick'> {
  onClick?: () => void;
}

export function BackButton({ children = '戻る', className, onClick, ...props }: BackButtonProps) {
  // Taken from the context, so the button belongs inside a provider such as the one in
  // `StepFrame`.
  const askBefore = useAskBefore();
  // `onClick` is taken out of the props, so the spread cannot put an unguarded handler back.
  return (
    <Button
      type="button"
      variant="secondary"
      className={cn(STEP_BUTTON, className)}
      onClick={() => onClick && askBefore(onClick)}
      {...props}
    >
      {children}
    </Button>
  );
}

export interface ContinueButtonProps extends ButtonProps {
  loading?: boolean;
  loadingText?: string;
}

export function ContinueButton(props: ContinueButtonProps) {
  // `disabled` is taken out as well. In the rest it would overwrite the combined value below, and
  // `disabled={false}` would enable the button during loading.
  const { children = '次へ', loading, loadingText = '読み込み中...', disabled, className, ...button } = props;
  return (
    <Button disabled={disabled || loading} className={cn(STEP_BUTTON, className)} {...button}>
      {loading && <Spinner />}
      {loading ? loadingText : children}
    </Button>
  );
}

export const StepNote = styled(
  'div',
  'step-note',
  'w-full rounded-lg bg-foreground/4 px-4 py-3 text-center text-sm leading-relaxed text-muted-foreground [word-break:auto-phrase]',
);

/** An error message. It scrolls into view when it appears, because the step may be higher than the window. */
export function StepError({ className, ...props }: ComponentProps<'div'>) {
  const box = useRef<HTMLDivElement>(null);
  // Runs once for each mounted box, so a text that changes in place does not scroll again.
  // 'nearest' moves nothing if the box is already visible, and the `scroll-mb-24` below leaves
  // room under it.
  useEffect(() => void box.current?.scrollIntoView({ block: 'nearest' }), []);
  return (
    <StepNote
      ref={box}
      role="alert"
      className={cn('scroll-mb-24 bg-destructive/8 wrap-anywhere text-destructive-text select-text', className)}
      {...props}
    />
  );
}

/** A link that opens in the system's browser. */
export function OutsideLink({ href, children }: { href: string; children: ReactNode }) {
  return (
    <a
      href={href}
      className="focus-ring rounded-sm whitespace-nowrap text-accent-text underline decoration-current/30 underline-offset-2 hover:decoration-current"
      onClick={(event) => {
        // Without this, the app's own window would follow the link.
        event.preventDefault();
        handleOpenUrl(href);
      }}
    >
      <ExternalLink className="mr-1 inline size-3 align-[-0.1em]" />
      {children}
    </a>
  );
}

/** For a field that is disabled while its value is checked. It gets the focus at first, and again after the check. */
export function useFocusWhenEnabled<Element extends HTMLElement>(isDisabled: boolean) {
  // The caller has to attach the returned ref to the field, or nothing gets the focus.
  const element = useRef<Element>(null);
  useEffect(() => {
    // A disabled field cannot take the focus, so this waits for the change: false at mount
    // focuses, true does nothing, and false after the check focuses again. `preventScroll` keeps
    // this from moving an error out of view that has just been scrolled to.
    if (!isDisabled) element.current?.focus({ preventScroll: true });
  }, [isDisabled]);
  return element;
}
