import { useEffect, useMemo, useRef, useState } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { cn } from '../lib/cn.ts';
import { languageFromFilePath } from '../lib/file-kinds.ts';
import { TextButton } from '../ui/buttons.tsx';
import { CODE_FONT, CodeBlock } from './code-block.tsx';
import { HighlightedCode, MAX_HIGHLIGHTED_LENGTH } from './highlighted-code.tsx';
import { cutText, selectedText, type TextPiece } from './text-pieces.ts';

export interface ShikiCodeViewerProps {
  code: string;
  /** By default, this depends on the extension of `filePath`. */
  language?: string;
  filePath?: string;
  startLine?: number;
  /** True if the viewer stands among other content. The viewer is then only as high as its text. */
  isInline?: boolean;
  className?: string;
}

/**
 * With more rows, the text would exceed the height that browsers allow, which is some thirty million physical pixels.
 */
const MAX_ROWS = 1_500_000;

/** Shows a text of any length with line numbers. Only the pieces near the visible part are drawn. */
export function ShikiCodeViewer({
  code,
  language,
  filePath,
  startLine = 1,
  isInline,
  className,
}: ShikiCodeViewerProps) {
  const maxRows = Math.floor(MAX_ROWS / window.devicePixelRatio);
  const { pieces, longestRow, lineCount, end } = useMemo(() => cutText(code, maxRows), [code, maxRows]);
  const { scroller, text, drawn } = useDrawnPieces(code, pieces);
  const isCut = pieces.length > 1;
  const usedLanguage = isCut ? 'text' : (language ?? languageFromFilePath(filePath ?? ''));
  return (
    <div
      ref={scroller}
      className={cn(
        'overflow-auto bg-background outline-hidden',
        isInline ? 'max-h-[75vh] w-full' : 'size-full',
        className,
      )}
      data-scrolls-itself={isInline ? 'inline' : true}
      tabIndex={0}
    >
      <div className="flex min-h-full w-max min-w-full">
        <pre
          aria-hidden
          className={cn(
            CODE_FONT,
            'sticky left-0 min-w-[60px] border-r bg-background px-3 py-4 text-right text-foreground/30 select-none',
          )}
          style={{ width: `calc(${String(startLine + lineCount).length}ch + 25px)` }}
        >
          {pieces.map((piece, index) => (
            <span key={index} className="block" style={heightOf(piece)}>
              {drawn.has(index) && numbersOf(piece, startLine)}
            </span>
          ))}
        </pre>
        <pre
          ref={text}
          className={cn(CODE_FONT, 'p-4 select-text')}
          style={{ minWidth: isCut ? `calc(${longestRow}ch + 32px)` : undefined }}
        >
          {pieces.map((piece, index) => (
            <span key={index} className="block" style={heightOf(piece)}>
              {drawn.has(index) && (
                <HighlightedCode code={code.slice(piece.start, piece.end)} language={usedLanguage} />
              )}
            </span>
          ))}
        </pre>
      </div>
      {end < code.length && <LeftOutNote lineCount={lineCount} filePath={filePath} />}
    </div>
  );
}

/** Wraps long lines, unless the text is too long to be drawn as a whole. */
export function CodeText({ code, language }: { code: string; language?: string }) {
  if (code.length <= MAX_HIGHLIGHTED_LENGTH) return <CodeBlock code={code} language={language} mode="minimal" />;
  return <ShikiCodeViewer code={code} isInline />;
}

function LeftOutNote({ lineCount, filePath }: { lineCount: number; filePath?: string }) {
  const { onOpenFileExternal } = usePlatform();
  return (
    <p className="sticky left-0 flex items-center gap-3 border-t px-4 py-3 text-[13px] text-muted-foreground">
      長いため、{lineCount.toLocaleString()} 行目までを表示しています。
      {filePath && onOpenFileExternal && (
        <TextButton onClick={() => onOpenFileExternal(filePath)}>ファイルを開く</TextButton>
      )}
    </p>
  );
}

function useDrawnPieces(code: string, pieces: TextPiece[]) {
  const scroller = useRef<HTMLDivElement>(null);
  const text = useRef<HTMLPreElement>(null);
  const [drawn, setDrawn] = useState<ReadonlySet<number>>(() => new Set([0]));

  useEffect(() => {
    const elements = text.current?.children;
    if (!elements || pieces.length === 1) return setDrawn((last) => (last.has(0) ? last : new Set([0])));
    const near = new Set<Element>();
    const observer = new IntersectionObserver(
      (entries) => {
        for (const { target, isIntersecting } of entries) {
          if (isIntersecting) near.add(target);
          else near.delete(target);
        }
        const selection = getSelection();
        // Keeps the pieces in which the selection begins and ends, because the selection would change if their text
        // were removed.
        const isNeeded = (piece: Element) =>
          near.has(piece) ||
          piece.contains(selection?.anchorNode ?? null) ||
          piece.contains(selection?.focusNode ?? null);
        setDrawn(new Set([...elements].flatMap((piece, index) => (isNeeded(piece) ? index : []))));
      },
      { root: scroller.current, rootMargin: '1000px' },
    );
    for (const element of elements) observer.observe(element);

    const copy = (event: ClipboardEvent) => {
      const selection = getSelection();
      const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
      const copied = range ? selectedText(range, code, pieces, elements) : '';
      if (!copied || !event.clipboardData) return;
      // Appends to the copied text, because another viewer above this one may have added its part of the selection
      // already.
      event.clipboardData.setData('text/plain', event.clipboardData.getData('text/plain') + copied);
      event.preventDefault();
    };
    document.addEventListener('copy', copy);
    return () => {
      observer.disconnect();
      document.removeEventListener('copy', copy);
    };
  }, [code, pieces]);

  return { scroller, text, drawn };
}

function heightOf({ rows }: TextPiece) {
  return { height: `${rows}lh` };
}

function numbersOf({ firstLine, rows }: TextPiece, startLine: number): string {
  return firstLine === undefined
    ? ''
    : Array.from({ length: rows }, (_, index) => startLine + firstLine + index).join('\n');
}
