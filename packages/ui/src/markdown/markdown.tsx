import { Fragment, memo, type ReactElement, startTransition, useEffect, useMemo, useState } from 'react';
import { MarkdownContext } from '../context/markdown.ts';
import { cn } from '../lib/cn.ts';
import type { RenderMode } from '../lib/render-mode.ts';
import { useStableCallback } from '../lib/use-stable-callback.ts';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { type Drawn, NOTHING_DRAWN } from './drawing-limits.ts';
import { MARKDOWN_ELEMENTS } from './elements.tsx';
import { MAX_PARSING_MS, splitAtLimits } from './limits.ts';
import { splitIntoPieces } from './pieces.ts';
import { renderMarkdown, type RenderOptions } from './render.ts';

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

/** Two pieces are enough to fill the visible part of an answer's card. */
const PIECES_PER_STEP = 2;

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
  const format = useMemo(() => createFormatter(allowsHtml, collapsible), [allowsHtml, collapsible]);
  const [maxPieces, setMaxPieces] = useState(PIECES_PER_STEP);
  const { content, isWhole } = useMemo(() => format(text, maxPieces), [format, text, maxPieces]);
  // Draws a long text in steps, so that the window can react between them.
  useEffect(() => {
    if (!isWhole) startTransition(() => setMaxPieces(maxPieces + PIECES_PER_STEP));
  }, [isWhole, maxPieces]);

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

interface Piece {
  text: string;
  /** Null if the piece could not be formatted. */
  content: ReactElement | null;
  /** What this piece and those before it have drawn. */
  drawn: Drawn;
}

/**
 * Returns a function that formats the first pieces of a growing text. Pieces that have not changed stay the same
 * elements, so React skips them, and an answer costs as much at its end as at its start.
 */
function createFormatter(allowsHtml: boolean, hasSections: boolean) {
  let known: Piece[] = [];
  let knownText = '';
  let timeLeft = MAX_PARSING_MS;
  return (text: string, maxPieces: number) => {
    const isNewText = text !== knownText;
    if (isNewText) timeLeft = MAX_PARSING_MS;
    const deadline = performance.now() + timeLeft;
    const [formatted, plain] = splitAtLimits(text);
    const texts = hasSections ? [formatted] : splitIntoPieces(formatted);
    const isWhole = texts.length <= maxPieces;
    const pieces: Piece[] = [];
    for (const [index, piece] of texts.slice(0, maxPieces).entries()) {
      const before = known[index];
      // A piece that failed is tried again when the text has changed, because there may be enough time for it now.
      const isKnown =
        before?.text === piece && pieces.at(-1) === known[index - 1] && (before.content !== null || !isNewText);
      const drawn = { ...(pieces.at(-1)?.drawn ?? NOTHING_DRAWN) };
      const options = { allowsHtml, hasSections, deadline, drawn };
      pieces.push(isKnown ? before : { text: piece, content: formatPiece(piece, options), drawn });
    }
    known = pieces;
    knownText = text;
    timeLeft = deadline - performance.now();
    const content = (
      <>
        {pieces.map((piece, index) => (
          <Fragment key={index}>{piece.content ?? <PlainText text={piece.text} />}</Fragment>
        ))}
        {isWhole && plain && <PlainText text={plain} />}
      </>
    );
    return { content, isWhole };
  };
}

function formatPiece(text: string, options: RenderOptions): ReactElement | null {
  try {
    return renderMarkdown(text, MARKDOWN_ELEMENTS, options);
  } catch (error) {
    console.warn('[Markdown] Render failed, falling back to plain text:', error);
    return null;
  }
}

function PlainText({ text }: { text: string }) {
  return <p className="whitespace-pre-wrap">{text}</p>;
}
