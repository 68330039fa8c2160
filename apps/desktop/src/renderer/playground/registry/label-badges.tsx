/*
 * Shows the row of label badges above an imitation of the message input. Two controls decide how
 * many mock labels are applied and whether they carry values; the demo turns these into text
 * entries, which the row can then edit.
 */
import { useMemo } from 'react';
import { LabelBadgeRow } from '@/components/entities/label-badge-row.tsx';
import { useFollowing } from '../demos/use-following.ts';
import { MOCK_LABELS } from '../samples/workspace.ts';
import { defineEntry, number, toggle } from './define-entry.ts';
import type { ComponentEntry } from './types.ts';

/**
 * Keyed by label id. A label with a valueType needs a sample here, or its entry would end in
 * "undefined".
 */
const SAMPLE_VALUES: Record<string, string> = {
  priority: '3',
  'due-date': '2026-02-01',
  sprint: 'Q1-Sprint-3',
  estimate: '5',
};

/**
 * Can refer to the component declared further down because function declarations are hoisted.
 */
export const labelBadgeComponents: ComponentEntry[] = [
  defineEntry({
    id: 'label-badge-row',
    name: 'Label Badge Row',
    category: 'Chat Inputs',
    description: 'Row of label value badges with edit/remove popovers, rendered above the input area.',
    component: LabelBadgeRowPlayground,
    props: {
      showValues: toggle(true, 'Whether valued labels show their typed values'),
      labelCount: number(4, 'Number of labels to display (1-6)', { min: 1, max: 6, step: 1 }),
    },
    variants: [
      {
        name: 'Single boolean label',
        description: 'One label without a value',
        props: { showValues: false, labelCount: 1 },
      },
      {
        name: 'Mixed labels with values',
        description: 'Multiple labels — some boolean, some with number/date/string values',
        props: {},
      },
      {
        name: 'Many labels (wrap)',
        description: 'Six labels to demonstrate flex-wrap behavior',
        props: { labelCount: 6 },
      },
      { name: 'All boolean', description: 'Multiple labels without values', props: { showValues: false } },
    ],
  }),
];

function LabelBadgeRowPlayground({ showValues, labelCount }: { showValues: boolean; labelCount: number }) {
  // A valued label is written as id and value joined by two colons, such as "priority::3", and a
  // boolean one as its bare id. The memo keeps the array identical until a control changes;
  // otherwise each render would hand useFollowing a new one.
  const initial = useMemo(
    () =>
      MOCK_LABELS.slice(0, labelCount).map(({ id, valueType }) =>
        showValues && valueType ? `${id}::${SAMPLE_VALUES[id]}` : id,
      ),
    [showValues, labelCount],
  );
  // Holds the edited list, so removing a badge also updates the count below.
  const [entries, setEntries] = useFollowing(initial);
  return (
    <div className="w-[500px] rounded-[12px] bg-background shadow-middle">
      <LabelBadgeRow sessionLabels={entries} labels={MOCK_LABELS} onLabelsChange={setEntries} className="px-4 pt-3" />
      <p className="h-20 px-4 py-3 text-sm text-muted-foreground">Message...</p>
      <p className="border-t border-border/50 px-4 py-2 text-xs text-muted-foreground">
        {entries.length} {entries.length === 1 ? 'label' : 'labels'} applied
      </p>
    </div>
  );
}
