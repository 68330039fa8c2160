import { memo, useMemo } from 'react';
import { cn } from '../lib/cn.ts';
import type { RenderMode } from '../lib/render-mode.ts';
import { useStableCallback } from '../lib/use-stable-callback.ts';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { MARKDOWN_ELEMENTS } from './elements.tsx';
import { splitAtLimits } from './limits.ts';
import { MarkdownContext } from '../context/markdown.ts';
import { renderMarkdown } from './render.ts';

export interface MarkdownProps {
  children: string;
  mode?: RenderMode;
  className?: string;
  onUrlClick?: (url: string) => void;
  onFileClick?: (path: string) => void;
  /** If false, tags are shown as text. */
  allowsHtml?: boolean;
  /** Lets headings fold their sections. Needs a `CollapsibleMarkdownProvider` around it. */
  collapsible?: boolean;
  hideFirstMermaidExpand?: boolean;
}

/**
 * Draws a text that may come from anybody, so it runs no scripts, never navigates, and loads remote images only after a
 * click.
 */
export function Markdown({
  children: text,
  mode = 'minimal',
  className,
  allowsHtml = true,
  collapsible = false,
  hideFirstMermaidExpand = true,
  ...handlers
}: MarkdownProps) {
  const onUrlClick = useStableCallback(handlers.onUrlClick);
  const onFileClick = useStableCallback(handlers.onFileClick);
  const leadingDiagram = hideFirstMermaidExpand ? /^\s*```mermaid\n([\s\S]*?)\n?```/.exec(text)?.[1] : undefined;
  const settings = useMemo(
    () => ({ mode, onUrlClick, onFileClick, leadingDiagram }),
    [mode, onUrlClick, onFileClick, leadingDiagram],
  );
  const content = useMemo(() => format(text, allowsHtml, collapsible), [text, allowsHtml, collapsible]);

  return (
    <div data-mode={mode} className={cn('markdown', className)}>
      <MarkdownContext value={settings}>
        <ErrorBoundary name="Markdown" resetKey={text} fallback={<PlainText text={text} />}>
          {content}
        </ErrorBoundary>
      </MarkdownContext>
    </div>
  );
}

export const MemoizedMarkdown = memo(Markdown);

function format(text: string, allowsHtml: boolean, hasSections: boolean) {
  const [formatted, plain] = splitAtLimits(text);
  try {
    return (
      <>
        {renderMarkdown(formatted, MARKDOWN_ELEMENTS, { allowsHtml, hasSections })}
        {plain && <PlainText text={plain} />}
      </>
    );
  } catch (error) {
    console.warn('[Markdown] Render failed, falling back to plain text:', error);
    return <PlainText text={text} />;
  }
}

function PlainText({ text }: { text: string }) {
  return <p className="whitespace-pre-wrap">{text}</p>;
}
