/*
 * Holds the overlays that show tool results as code, terminal output, a JSON tree or plain and
 * side-by-side text. Each one turns its data into a badge, a heading and an error for
 * `PreviewOverlay`, and puts the content into a `ContentFrame`. The remaining properties, such as
 * `isOpen` and `onClose`, pass through unchanged. In the code and generic overlays, `addsToError`
 * decides whether the content is worth showing next to an error.
 */
import { BookOpen, Braces, FileCode, FolderSearch, PenLine, Search, Terminal } from 'lucide-react';
import { lazy, Suspense } from 'react';
import { CODE_FONT } from '../code/code-block.tsx';
import { CodeText, ShikiCodeViewer } from '../code/code-viewer.tsx';
import { TerminalOutput } from '../code/terminal-output.tsx';
import type { TerminalOverlayData } from '../code/terminal-overlay-data.ts';
import { cn } from '../lib/cn.ts';
import { languageFromFilePath } from '../lib/file-kinds.ts';
import type { CodeData } from '../tools/overlay-data.ts';
import { detectLanguage } from '../tools/results.ts';
import { Note } from '../ui/block-frame.tsx';
import { MarkedText } from '../ui/marked-text.tsx';
import { addsToError, failure } from './fullscreen-overlay-base.tsx';
import { ContentFrame, OVERLAY_CARD, type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

interface ToolOverlayProps extends OverlayProps {
  error?: string;
}

interface GenericOverlayProps extends ToolOverlayProps {
  content: string;
  language?: string;
  /**
   * Also used to find the language, if it looks like a file name.
   */
  title?: string;
  /** Shows `originalContent` and `modifiedContent` side by side instead of `content`. */
  diffMode?: boolean;
  originalContent?: string;
  modifiedContent?: string;
}

/**
 * `lazy` expects a default export, so the named export is wrapped in one. The module loads when a
 * tree is first rendered.
 */
const JsonTree = lazy(async () => ({ default: (await import('../code/json-tree.tsx')).JsonTree }));

/**
 * The labels also form the error headings, such as "Read Failed".
 */
const CODE_BADGES = { read: { icon: BookOpen, label: 'Read' }, write: { icon: PenLine, label: 'Write' } };
const TERMINAL_BADGES = {
  bash: { icon: Terminal, label: 'Bash' },
  grep: { icon: Search, label: 'Grep' },
  glob: { icon: FolderSearch, label: 'Glob' },
};

export function CodePreviewOverlay({
  content,
  filePath,
  language,
  mode = 'read',
  startLine,
  numLines,
  totalLines,
  command,
  error,
  ...frame
}: ToolOverlayProps & CodeData) {
  const badge = CODE_BADGES[mode];
  // Compares with `undefined`, so that a value of 0 still counts as given. All three numbers are
  // needed for the text.
  const hasRange = startLine !== undefined && numLines !== undefined && totalLines !== undefined;
  const range = hasRange ? `Lines ${startLine}–${startLine + numLines - 1} of ${totalLines}` : undefined;
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={badge}
      filePath={filePath}
      subtitle={range}
      error={failure(`${badge.label} Failed`, error)}
    >
      {command && (
        <div className="px-6 pb-4">
          <div className={cn(OVERLAY_CARD, 'mx-auto max-w-[850px] px-5 py-3')}>
            <div className="text-[12px] text-muted-foreground select-none">Command</div>
            <pre className={cn(CODE_FONT, 'overflow-x-auto select-text')}>
              <span className="text-muted-foreground select-none">$ </span>
              <MarkedText text={command} />
            </pre>
          </div>
        </div>
      )}
      {addsToError(content, error) && (
        <ContentFrame title="Code" fitContent>
          <ShikiCodeViewer code={content} filePath={filePath} language={language} startLine={startLine} />
        </ContentFrame>
      )}
    </PreviewOverlay>
  );
}

export function TerminalPreviewOverlay({
  command,
  output,
  exitCode,
  toolType = 'bash',
  description,
  error,
  ...frame
}: ToolOverlayProps & TerminalOverlayData) {
  // A failed command often has its output as the error text. The output is shown below, so one line is enough here.
  const message = error && error === output.trim() ? error.split('\n', 1)[0] : error;
  // The terminal frame appears even if there is an error, so the full output stays readable when
  // the message is cut to one line.
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={TERMINAL_BADGES[toolType]}
      title={description}
      error={failure('Command Failed', message)}
    >
      <ContentFrame title="Terminal">
        <TerminalOutput command={command} output={output} exitCode={exitCode} toolType={toolType} />
      </ContentFrame>
    </PreviewOverlay>
  );
}

/**
 * A `filePath` reaches the header through `frame` and is then shown in place of `title`.
 * `tabIndex` lets the keyboard focus the box and scroll it.
 */
export function JSONPreviewOverlay({
  data,
  title = 'JSON',
  error,
  ...frame
}: ToolOverlayProps & { data: unknown; title?: string; filePath?: string }) {
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={{ icon: Braces, label: 'JSON' }}
      title={title}
      error={failure('Parse Error', error)}
    >
      <ContentFrame title="JSON">
        <div className="overflow-auto p-5 outline-hidden select-text" data-scrolls-itself tabIndex={0}>
          <Suspense fallback={<Note>Loading...</Note>}>
            <JsonTree data={data} />
          </Suspense>
        </div>
      </ContentFrame>
    </PreviewOverlay>
  );
}

export function GenericOverlay({
  content,
  language,
  title = 'Preview',
  diffMode,
  originalContent = '',
  modifiedContent = '',
  error,
  ...frame
}: GenericOverlayProps) {
  // A title with a slash or a dot is treated as a path. "src/a.ts" is looked up by its name, while
  // "Preview" counts as plain text.
  const named = /[/.]/.test(title) ? languageFromFilePath(title) : 'text';
  // An explicit language wins, then the one from the title. Only if the title says nothing is the
  // text itself examined, and for a diff that is the modified text.
  const used = language ?? (named === 'text' ? detectLanguage(diffMode ? modifiedContent : content) : named);
  // The keys become the captions, and their order is the order on the screen. The empty key stands
  // for a single column without a caption.
  const columns = diffMode ? { Original: originalContent, Modified: modifiedContent } : { '': content };
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={{ icon: FileCode, label: used }}
      title={title}
      error={failure('Tool Failed', error)}
    >
      {(diffMode || addsToError(content, error)) && (
        <ContentFrame title="Preview">
          <div className="flex gap-5 p-5 select-text">
            {Object.entries(columns).map(([caption, code]) => (
              <div key={caption} className="min-w-0 flex-1">
                {caption && <div className="mb-2 text-[12px] font-medium text-muted-foreground">{caption}</div>}
                <CodeText code={code} language={used} />
              </div>
            ))}
          </div>
        </ContentFrame>
      )}
    </PreviewOverlay>
  );
}
