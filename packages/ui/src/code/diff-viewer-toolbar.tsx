/*
 * Shows the change counts of a diff and two buttons for its look. It keeps no state: each click
 * passes a changed copy of the settings to `onChange`, and the buttons change only when the caller
 * hands that copy back as `settings`.
 */
import type { DiffViewerSettings } from '@zorva-agent/core';
import { Columns2, PaintBucket, Rows2 } from 'lucide-react';
import { cn } from '../lib/cn.ts';
import { IconButton } from '../ui/buttons.tsx';
import type { DiffChangeCounts } from './diff-counts.ts';

export function DiffViewerToolbar({
  counts,
  settings,
  onChange,
}: {
  counts: DiffChangeCounts;
  settings: DiffViewerSettings;
  onChange: (settings: DiffViewerSettings) => void;
}) {
  const { diffStyle, disableBackground } = settings;
  // The title and icon show the style that a click leads to, not the current one: in the unified
  // view, the button offers `split`.
  const otherStyle = diffStyle === 'unified' ? 'split' : 'unified';
  return (
    <>
      <DiffCounts {...counts} className="mr-2" />
      <IconButton
        title={`Switch to ${otherStyle} view`}
        onClick={() => onChange({ ...settings, diffStyle: otherStyle })}
      >
        {otherStyle === 'split' ? <Columns2 /> : <Rows2 />}
      </IconButton>
      <IconButton
        title={`${disableBackground ? 'Enable' : 'Disable'} background highlighting`}
        className={cn(disableBackground && 'opacity-50')}
        onClick={() => onChange({ ...settings, disableBackground: !disableBackground })}
      >
        <PaintBucket />
      </IconButton>
    </>
  );
}

/**
 * Zero counts are shown too, so a diff without changes reads `-0 +0`.
 */
export function DiffCounts({ additions, deletions, className }: DiffChangeCounts & { className?: string }) {
  return (
    <span className={cn('flex shrink-0 gap-2 font-mono text-[13px]', className)}>
      <span className="text-destructive">-{deletions}</span>
      <span className="text-success">+{additions}</span>
    </span>
  );
}
