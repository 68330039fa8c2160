import type { LabelConfig } from '@zorva-agent/core';
import { findLabelById, parseLabelEntry, removeLabelAt, setLabelValueAt } from '@zorva-agent/shared/labels';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { LabelChip } from './label-chip.tsx';

interface LabelBadgeRowProps {
  sessionLabels: string[];
  labels: LabelConfig[];
  onLabelsChange?: (entries: string[]) => void;
  className?: string;
}

/** Every label of a session. One that the workspace no longer has goes by its id, so that it can be removed. */
export function LabelBadgeRow({ sessionLabels, labels, onLabelsChange, className }: LabelBadgeRowProps) {
  if (sessionLabels.length === 0) return null;
  return (
    <div className={cn('flex flex-wrap gap-1.5', className)}>
      {sessionLabels.map(parseLabelEntry).map(({ id, rawValue }, position) => (
        <LabelChip
          key={`${position}:${id}`}
          label={findLabelById(labels, id) ?? { id, name: id }}
          value={rawValue}
          className="shadow-minimal"
          onValueChange={(value) => onLabelsChange?.(setLabelValueAt(sessionLabels, position, value))}
          onRemove={() => onLabelsChange?.(removeLabelAt(sessionLabels, position))}
        />
      ))}
    </div>
  );
}
