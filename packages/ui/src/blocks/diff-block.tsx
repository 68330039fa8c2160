/*
 * Draws a diff as one view per file once the shared preparation of the viewer is done, or returns
 * the fallback.
 */
import { use, useMemo } from 'react';
import { DiffView, prepareDiffViews } from '../code/diff-viewer.tsx';
import { parseWholePatch, toUnifiedPatch } from '../code/patches.ts';
import { MarkedText } from '../ui/marked-text.tsx';
import type { RichBlockProps } from './rich-block-props.ts';

/** Larger diffs in an answer are shown as code, because drawing them would slow down the page. */
const MAX_LINES = 1500;
const MAX_FILES = 30;

/**
 * Shared by all diff blocks. `use` has to get the same promise at each render, because a new one
 * would suspend the block again.
 */
let prepared: Promise<void> | undefined;

export function MarkdownDiffBlock({ code, fallback }: RichBlockProps) {
  use((prepared ??= prepareDiffViews()));
  const files = useMemo(
    () => (code.split('\n').length > MAX_LINES ? [] : parseWholePatch(toUnifiedPatch(code))),
    [code],
  );
  // A diff of more than 1500 lines is not parsed at all and arrives here as an empty list.
  if (files.length === 0 || files.length > MAX_FILES) return fallback;
  return (
    <div className="divide-y overflow-hidden rounded-[8px] border">
      {files.map((diff, index) => (
        <div key={index}>
          {files.length > 1 && (
            <div className="truncate border-b bg-foreground/3 px-3 py-1.5 font-mono text-[12px] text-muted-foreground">
              <MarkedText text={diff.name} />
            </div>
          )}
          <DiffView diff={diff} />
        </div>
      ))}
    </div>
  );
}
