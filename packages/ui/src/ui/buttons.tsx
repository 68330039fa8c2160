import { Check, Copy, Maximize2 } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { useCopy } from '../lib/use-copy.ts';

/**
 * Classes for a control inside an element with the class `group/block`. The control is visible while the pointer is
 * over that element, or while the control is in use.
 */
export const SHOWN_ON_HOVER =
  'opacity-0 group-hover/block:opacity-100 focus-visible:opacity-100 data-[state=open]:opacity-100';

/** Screen readers use the title as the button's name. */
export function IconButton({ className, ...props }: ComponentProps<'button'> & { title: string }) {
  return (
    <button
      type="button"
      aria-label={props.title}
      className={cn(
        'focus-ring inline-flex size-[28px] shrink-0 items-center justify-center rounded-[6px] text-muted-foreground transition select-none hover:bg-foreground/5 hover:text-foreground disabled:pointer-events-none disabled:opacity-30 [&_svg]:size-[14px]',
        className,
      )}
      {...props}
    />
  );
}

export function CopyButton({
  content,
  title = 'Copy',
  className,
}: {
  content: string;
  title?: string;
  className?: string;
}) {
  const { isCopied, copy } = useCopy();
  return (
    <IconButton title={isCopied ? 'Copied!' : title} className={className} onClick={() => void copy(content)}>
      {isCopied ? <Check className="text-success" /> : <Copy />}
    </IconButton>
  );
}

export function FullscreenButton({ title = 'View Fullscreen', ...props }: ComponentProps<'button'>) {
  return (
    <IconButton {...props} title={title}>
      <Maximize2 />
    </IconButton>
  );
}

export function TextButton({ className, ...props }: ComponentProps<'button'>) {
  return (
    <button
      type="button"
      className={cn(
        'focus-ring inline-flex h-[26px] shrink-0 items-center gap-1.5 rounded-[6px] px-2 text-[12px] text-muted-foreground transition-colors select-none hover:bg-foreground/5 hover:text-foreground [&_svg]:size-[13px]',
        className,
      )}
      {...props}
    />
  );
}

/** A copy button with a text label. */
export function CopyAction({ text }: { text: string }) {
  const { isCopied, copy } = useCopy();
  return (
    <TextButton onClick={() => void copy(text)}>
      {isCopied ? <Check className="text-success" /> : <Copy />}
      {isCopied ? 'Copied!' : 'Copy'}
    </TextButton>
  );
}
