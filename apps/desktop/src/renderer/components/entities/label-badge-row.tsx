import type { LabelConfig } from '@zorva-agent/core';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { describeLabels, LabelChip } from './label-chip.tsx';

interface LabelBadgeRowProps {
  sessionLabels: string[];
  labels: LabelConfig[];
  onLabelsChange?: (entries: string[]) => void;
  className?: string;
}

/**
 * Shows all labels of a session. A label that the workspace no longer has is shown with its id, so that the user can
 * remove it.
 */
export function LabelBadgeRow({ sessionLabels, labels, onLabelsChange, className }: LabelBadgeRowProps) {
  if (sessionLabels.length === 0) return null;
  return (
    <div className={cn('flex flex-wrap gap-1.5', className)}>
      {describeLabels(sessionLabels, labels, onLabelsChange).map(({ id, key, label = { id, name: id }, chip }) => (
        <LabelChip key={key} label={label} className="shadow-minimal" {...chip} />
      ))}
    </div>
  );
}
