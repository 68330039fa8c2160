import { preloadHighlighter } from '@pierre/diffs';
import { FileDiff as Renderer, WorkerPoolContext } from '@pierre/diffs/react';
import { getOrCreateWorkerPoolSingleton } from '@pierre/diffs/worker';
import workerAddress from '@pierre/diffs/worker/worker-portable.js?url';
import type { DiffViewerSettings } from '@zorva-agent/core';
import { useMemo } from 'react';
import { cn } from '../lib/cn.ts';
import { useIsDark } from '../lib/use-is-dark.ts';
import { CodeText } from './code-viewer.tsx';
import { diffTexts, type FileDiff, parseUnifiedDiffFile, toPatchText } from './patches.ts';

interface Look extends Partial<DiffViewerSettings> {
  className?: string;
}

const THEMES = { light: 'pierre-light', dark: 'pierre-dark' };

/** The renderer draws all lines at once, so longer diffs are shown as the text of a patch. */
const MAX_DRAWN_LINES = 10_000;

/**
 * Styles for the shadow root in which the renderer draws a diff. The renderer mixes the colours of changed lines with
 * `--diffs-bg`, so this must be the background of the page.
 */
const OWN_RULES = ':host { --diffs-bg: var(--background); background: none; } [data-no-newline] { opacity: 0.5; }';

/**
 * Highlights the diffs in a worker, because a single line can take very long. A diff is shown without colours until the
 * worker is done.
 */
const workers = () =>
  getOrCreateWorkerPoolSingleton({
    poolOptions: {
      workerFactory: () => new Worker(workerAddress, { type: 'module' }),
      poolSize: 1,
      workerInitializationTimeout: 60_000,
    },
    highlighterOptions: { theme: THEMES, lineDiffType: 'word' },
  });

/** Loads the highlighter in advance, because a diff reaches its full height only when the highlighter is loaded. */
export function prepareDiffViews(): Promise<void> {
  return preloadHighlighter({ themes: Object.values(THEMES), langs: [] });
}

export function DiffView({ diff, ...look }: Look & { diff: FileDiff }) {
  const patch = useMemo(() => (diff.unifiedLineCount > MAX_DRAWN_LINES ? toPatchText(diff) : undefined), [diff]);
  return patch === undefined ? <DrawnDiff diff={diff} {...look} /> : <RawDiff text={patch} />;
}

function DrawnDiff({ diff, diffStyle = 'unified', disableBackground = false, className }: Look & { diff: FileDiff }) {
  const themeType = useIsDark() ? 'dark' : 'light';
  const options = useMemo(
    () =>
      ({
        theme: THEMES,
        themeType,
        diffStyle,
        disableBackground,
        diffIndicators: 'bars',
        lineDiffType: 'word',
        overflow: 'scroll',
        disableFileHeader: true,
        unsafeCSS: OWN_RULES,
      }) as const,
    [themeType, diffStyle, disableBackground],
  );
  return (
    <WorkerPoolContext value={workers()}>
      <Renderer fileDiff={diff} options={options} className={cn('diff-view block select-text', className)} />
    </WorkerPoolContext>
  );
}

export function ShikiDiffViewer({
  original,
  modified,
  filePath = 'file',
  language,
  ...look
}: Look & { original: string; modified: string; filePath?: string; language?: string }) {
  const diff = useMemo(
    () => diffTexts(original, modified, filePath, language),
    [original, modified, filePath, language],
  );
  return diff?.hunks.length ? <DiffView diff={diff} {...look} /> : <RawDiff text={modified} />;
}

export function UnifiedDiffViewer({
  unifiedDiff,
  filePath,
  ...look
}: Look & { unifiedDiff: string; filePath?: string }) {
  const diff = useMemo(() => parseUnifiedDiffFile(unifiedDiff, filePath), [unifiedDiff, filePath]);
  return diff ? <DiffView diff={diff} {...look} /> : <RawDiff text={unifiedDiff} />;
}

function RawDiff({ text }: { text: string }) {
  return (
    <div className="p-4 text-muted-foreground select-text">
      <CodeText code={text || '(empty diff)'} />
    </div>
  );
}
