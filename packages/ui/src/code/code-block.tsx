/*
 * Draws code as highlighted text that wraps, and in full mode puts it in a frame with the language
 * name and a copy button.
 */
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import type { RenderMode } from '../lib/render-mode.ts';
import { BlockFrame } from '../ui/block-frame.tsx';
import { CopyButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import { HighlightedCode, resolveLanguage } from './highlighted-code.tsx';

/**
 * The code viewer uses this for its line numbers as well as its text. Both measure their height in
 * lines of this font, so one line height for both keeps each number beside its row.
 */
export const CODE_FONT = 'font-mono text-[13px] leading-[1.6] [font-variant-ligatures:none] [tab-size:4]';

export function CodeBlock({
  code,
  language = 'text',
  mode = 'full',
  className,
}: {
  code: string;
  language?: string;
  mode?: RenderMode;
  /**
   * Goes to the frame in full mode, and to the `pre` itself in the other modes.
   */
  className?: string;
}) {
  // The frame's title uses this name too. Terminal mode highlights as `text` instead, whatever the
  // language.
  const name = resolveLanguage(language);
  const text = (
    <pre className={cn(CODE_FONT, 'wrap-anywhere whitespace-pre-wrap', mode === 'full' ? 'px-3 py-2.5' : className)}>
      <HighlightedCode code={code} language={mode === 'terminal' ? 'text' : name} />
    </pre>
  );
  if (mode !== 'full') return text;
  return (
    <BlockFrame
      className={className}
      title={<LanguageName name={name} />}
      actions={<CopyButton content={code} title="Copy code" className={SHOWN_ON_HOVER} />}
    >
      {text}
    </BlockFrame>
  );
}

export function LanguageName({ name }: { name: string }) {
  return (
    <span data-search-exclude="true" className="text-[11px] tracking-wide uppercase">
      {name === 'text' ? 'plain text' : name}
    </span>
  );
}

/**
 * `className` is taken out of the props, so the spread cannot overwrite the merged classes.
 */
export function InlineCode({ className, ...props }: ComponentProps<'code'>) {
  return (
    <code
      className={cn(
        'rounded-[4px] border bg-foreground/4 box-decoration-clone px-1 py-px font-mono text-[0.92em] text-foreground/85 [font-variant-ligatures:none]',
        className,
      )}
      {...props}
    />
  );
}
