/*
 * Shows a command and its output, each under a caption with a copy button. The output takes one of
 * three paths: very long output becomes plain `CodeText`, numbered grep output becomes rows, and
 * the rest keeps its ANSI colours. Both coloured runs and grep rows end in `OutputText`, which
 * handles carriage returns.
 */
import { Terminal } from 'lucide-react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import { CopyButton } from '../ui/buttons.tsx';
import { MarkedText } from '../ui/marked-text.tsx';
import { parseAnsiSegments, stripAnsi, textColorOf } from './ansi.ts';
import { CODE_FONT } from './code-block.tsx';
import { CodeText } from './code-viewer.tsx';
import { MAX_HIGHLIGHTED_LENGTH } from './highlighted-code.tsx';
import type { TerminalOverlayData } from './terminal-overlay-data.ts';

/** A line number, then ":" for a match or "-" for a context line, then the line itself. */
const GREP_LINE = /^(\d+)([:-])(.*)/s;

export function TerminalOutput({
  command,
  output,
  exitCode,
  toolType,
  className,
}: TerminalOverlayData & { className?: string }) {
  const isLong = output.length > MAX_HIGHLIGHTED_LENGTH;
  // Escape sequences are removed before the split, because one in front of a line number would
  // keep `GREP_LINE` from matching. For other tools and for long output the list stays empty, so
  // `isNumbered` is false.
  const lines = toolType === 'grep' && !isLong ? stripAnsi(output).split('\n') : [];
  // One numbered line among the first five is enough, and then all lines become rows, even those
  // without a number.
  const isNumbered = lines.slice(0, 5).some((line) => GREP_LINE.test(line));
  return (
    <div className={cn(CODE_FONT, 'px-5 pt-2 pb-5 select-text', className)}>
      <Caption name="Command" text={command} />
      <pre className="mb-4 overflow-x-auto pb-1">
        <MarkedText text={command} />
      </pre>
      <Caption name="Output" text={output}>
        {exitCode !== undefined && (
          <span
            className={cn(
              'rounded-[4px] px-1.5 text-[11px]',
              exitCode === 0 ? 'bg-success/15 text-success-text' : 'bg-destructive/15 text-destructive-text',
            )}
          >
            exit {exitCode}
          </span>
        )}
      </Caption>
      {isLong ? (
        <CodeText code={stripAnsi(output)} />
      ) : (
        <div className="wrap-anywhere whitespace-pre-wrap">
          {isNumbered ? lines.map((line, index) => <GrepRow key={index} line={line} />) : <AnsiText text={output} />}
        </div>
      )}
    </div>
  );
}

/**
 * The children stand between the name and the copy button. The button copies the text without
 * escape sequences, so the colours shown on screen do not reach the clipboard.
 */
function Caption({ name, text, children }: { name: string; text: string; children?: ReactNode }) {
  return (
    <div className="flex h-[36px] items-center gap-2 text-[12px] text-muted-foreground select-none">
      <Terminal className="size-[12px]" />
      {name}
      {children}
      <CopyButton content={stripAnsi(text)} title={`Copy ${name.toLowerCase()}`} className="-mr-2 ml-auto" />
    </div>
  );
}

function GrepRow({ line }: { line: string }) {
  // "12:let a" gives the number "12", the mark ":" and the content "let a". A line that does not
  // match, such as the separator "--", leaves number and mark undefined and is shown whole through
  // the default for `content`.
  const [, number, mark, content = line] = GREP_LINE.exec(line) ?? [];
  const isMatch = mark === ':';
  return (
    <div className={cn('flex min-h-[1lh] gap-3', isMatch ? 'bg-success/8' : 'text-muted-foreground')}>
      {number && (
        <span className={cn('min-w-[4ch] shrink-0 text-right select-none', isMatch && 'text-success')}>
          {number}
          {mark}
        </span>
      )}
      <span>
        <OutputText text={content} />
      </span>
    </div>
  );
}

/** Shows carriage returns as spaces, as the browser does, because their marks would fill the output of progress bars. */
function OutputText({ text }: { text: string }) {
  return <MarkedText text={text.replaceAll('\r', ' ')} />;
}

function AnsiText({ text }: { text: string }) {
  const segments = parseAnsiSegments(text);
  // Without this text, a command that printed nothing would leave an empty space under the
  // caption.
  if (segments.length === 0) return <span className="text-muted-foreground">(no output)</span>;
  return segments.map(({ text: run, fg, bg, bold }, index) => (
    <span
      key={index}
      className={cn(bold && 'font-bold', bg && 'rounded-[2px] px-[2px]')}
      style={{ color: textColorOf({ fg, bg }), backgroundColor: bg }}
    >
      <OutputText text={run} />
    </span>
  ));
}
