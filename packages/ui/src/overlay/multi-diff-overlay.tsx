/*
 * Shows a list of file changes as a column of cards, each with a diff or the error of its failed
 * change. The list is optionally grouped by file, and its heading is derived from the number of
 * edits and files. The diff viewers load lazily behind one suspense boundary, and the card of the
 * focused change is scrolled into view once mounted. The display settings live here and are passed
 * to the cards and reported to the caller.
 */
import type { DiffViewerSettings } from '@zorva-agent/core';
import { FilePlus2, PencilLine } from 'lucide-react';
import { lazy, Suspense, useMemo, useState } from 'react';
import { DiffCounts, DiffViewerToolbar } from '../code/diff-viewer-toolbar.tsx';
import { usePlatform } from '../context/platform.tsx';
import { cn } from '../lib/cn.ts';
import { countOf } from '../lib/format.ts';
import { type FileChange, getFileChangeStats, sumFileChangeStats } from '../tools/file-changes.ts';
import { Note } from '../ui/block-frame.tsx';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { MarkedText } from '../ui/marked-text.tsx';
import { OverlayErrorBanner } from './fullscreen-overlay-base.tsx';
import { FIT_CONTENT, OVERLAY_CARD, type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

interface Props extends OverlayProps {
  changes: FileChange[];
  /**
   * If true, the changes of each file are shown together. If false, all changes are shown in the order in which they
   * were made.
   */
  consolidated?: boolean;
  /**
   * If no change has this id, nothing is scrolled.
   */
  focusedChangeId?: string;
  diffViewerSettings?: Partial<DiffViewerSettings>;
  onDiffViewerSettingsChange?: (settings: DiffViewerSettings) => void;
}

/**
 * Loads the viewers together with the highlighter, so that all diffs appear at their full height. A diff that grew
 * later would move the one that the user wants to see.
 */
async function loadViewers() {
  const viewers = await import('../code/diff-viewer.tsx');
  // A highlighter failure is only logged, so the viewers still open. A failed import is not caught
  // here and rejects the lazy component.
  await viewers
    .prepareDiffViews()
    .catch((error: unknown) => console.warn('[MultiDiffPreviewOverlay] Highlighting failed:', error));
  return viewers;
}

/**
 * Both components go through the same loader, because a list can mix the two kinds of diff and
 * either may be rendered first. The module itself is evaluated only once.
 */
const ShikiDiffViewer = lazy(async () => ({ default: (await loadViewers()).ShikiDiffViewer }));
const UnifiedDiffViewer = lazy(async () => ({ default: (await loadViewers()).UnifiedDiffViewer }));

export function MultiDiffPreviewOverlay({
  changes,
  consolidated = true,
  focusedChangeId,
  diffViewerSettings,
  onDiffViewerSettingsChange,
  ...frame
}: Props) {
  // The properties supply only the starting values. Later changes to them do not reach this state.
  const [settings, setSettings] = useState<DiffViewerSettings>({
    diffStyle: diffViewerSettings?.diffStyle ?? 'unified',
    disableBackground: diffViewerSettings?.disableBackground ?? false,
  });
  // Failed changes still get a card but do not count towards the totals, and if all failed, the
  // toolbar is left out.
  const done = useMemo(() => changes.filter(({ error }) => !error), [changes]);
  const counts = useMemo(() => sumFileChangeStats(done), [done]);
  const paths = [...new Set(changes.map(({ filePath }) => filePath))];
  // A set keeps the order of first insertion, so files appear in the order of their first change,
  // and changes within a file keep theirs. Changes to a, b, a become a, a, b.
  const ordered = consolidated ? paths.flatMap((path) => changes.filter(({ filePath }) => filePath === path)) : changes;

  const change = (next: DiffViewerSettings) => {
    setSettings(next);
    onDiffViewerSettingsChange?.(next);
  };

  return (
    <PreviewOverlay
      {...frame}
      {...heading(changes, paths, consolidated)}
      headerActions={done.length > 0 && <DiffViewerToolbar counts={counts} settings={settings} onChange={change} />}
    >
      <Suspense fallback={<Note>Loading...</Note>}>
        <div className="conversation-fade-in px-6">
          <div className={cn(FIT_CONTENT, 'mx-auto space-y-[16px]', settings.diffStyle === 'split' && 'w-full')}>
            {ordered.map((each, index) => (
              <div
                key={index}
                ref={each.id === focusedChangeId ? scrollToCard : undefined}
                className={cn(OVERLAY_CARD, 'rounded-[12px] shadow-middle')}
              >
                <ChangeCard change={each} settings={settings} />
              </div>
            ))}
          </div>
        </div>
      </Suspense>
    </PreviewOverlay>
  );
}

function heading(changes: FileChange[], paths: string[], consolidated: boolean) {
  // Counts files when grouped and changes otherwise. Two edits to one file are therefore a single
  // block when grouped, and the heading shows the path instead of a summary.
  const hasSeveralBlocks = (consolidated ? paths : changes).length > 1;
  // Among several blocks a failed write does not decide the icon. In a single block it does, so a
  // lone failed write is still labelled as a write.
  const writes = changes.some(({ toolType, error }) => toolType === 'Write' && !(hasSeveralBlocks && error));
  const icon = writes ? FilePlus2 : PencilLine;
  if (hasSeveralBlocks) {
    const label = countOf(changes.length, 'edit');
    return { typeBadge: { icon, label }, title: `${label} across ${countOf(paths.length, 'file')}` };
  }
  const tool = writes ? 'Write' : 'Edit';
  // An empty list also ends here, with the label Edit and no path.
  return { typeBadge: { icon, label: changes.length > 1 ? countOf(changes.length, tool) : tool }, filePath: paths[0] };
}

function ChangeCard({ change, settings }: { change: FileChange; settings: DiffViewerSettings }) {
  // A non-empty unified diff takes precedence over the original and modified texts, and an error
  // replaces both the diff and the counts.
  const { filePath, formerPath, toolType, original, modified, unifiedDiff, error } = change;
  const { onOpenFileExternal } = usePlatform();
  const counts = useMemo(() => getFileChangeStats(change), [change]);
  return (
    <>
      <div className="flex h-[40px] items-center justify-between gap-6 border-b px-4 text-[13px]">
        <button
          type="button"
          title={filePath}
          disabled={!onOpenFileExternal}
          className="focus-ring truncate rounded-[4px] font-medium enabled:cursor-pointer enabled:hover:underline"
          onClick={() => onOpenFileExternal?.(filePath)}
        >
          <MarkedText text={formerPath ? `${formerPath} → ${filePath}` : filePath} />
        </button>
        {!error && <DiffCounts {...counts} />}
      </div>
      {error ? (
        <div className="p-3">
          <OverlayErrorBanner label={`${toolType} Failed`} message={error} />
        </div>
      ) : (
        <ErrorBoundary name="MultiDiffPreviewOverlay">
          {unifiedDiff ? (
            <UnifiedDiffViewer unifiedDiff={unifiedDiff} filePath={filePath} {...settings} />
          ) : (
            <ShikiDiffViewer original={original} modified={modified} filePath={filePath} {...settings} />
          )}
        </ErrorBoundary>
      )}
    </>
  );
}

/** Scrolls in the next frame, because only then the cards below exist, and the list is long enough to scroll. */
function scrollToCard(card: HTMLDivElement): () => void {
  // This function is defined outside the component, so its identity is stable and React calls it
  // when the card mounts, not on every render. Changing a setting thus does not scroll the user
  // back.
  const frame = requestAnimationFrame(() => card.scrollIntoView({ block: 'start' }));
  // React runs the function returned by a ref when the element is removed, which cancels a scroll
  // that is still pending.
  return () => cancelAnimationFrame(frame);
}
