/*
 * Turns a tree of labels into a flat table with one row for each auto-apply rule.
 * collectAutoLabelRules pairs every rule with its label, the column definitions pick their text
 * from that pair, and FullscreenTable does the searching, sorting and enlarging.
 */
import type { LabelConfig } from '@zorva-agent/core';
import { type AutoRuleRow, collectAutoLabelRules } from '@zorva-agent/shared/labels';
import { useMemo } from 'react';
import { LabelIcon } from '@/components/entities/label-icon.tsx';
import { FullscreenTable, type ReadyTableProps } from './fullscreen-table.tsx';
import { PatternBadge, remarkColumn, textColumn, ValueBadge } from './table-columns.tsx';

/**
 * A rule without flags is listed with 'gi'. The column uses this function for both its value and
 * its cell, so the text that is searched is also the text on the screen.
 */
const flagsOf = ({ rule }: AutoRuleRow) => rule.flags ?? 'gi';

/**
 * Defined once outside the component, so the table gets the same array on each render.
 */
const columns = [
  textColumn<AutoRuleRow>({
    id: 'label',
    title: 'Label',
    value: ({ label }) => label.name,
    cell: ({ label }) => (
      <div className="flex items-center gap-1.5">
        <LabelIcon label={label} size="xs" />
        <span className="max-w-[160px] truncate">{label.name}</span>
      </div>
    ),
    minSize: 100,
  }),
  textColumn<AutoRuleRow>({
    id: 'pattern',
    title: 'Pattern',
    value: ({ rule }) => rule.pattern,
    cell: ({ rule }) => <PatternBadge pattern={rule.pattern} kind="rule" />,
  }),
  textColumn<AutoRuleRow>({
    id: 'flags',
    title: 'Flags',
    value: flagsOf,
    cell: (row) => <span className="font-mono text-xs text-muted-foreground">{flagsOf(row)}</span>,
    isSortable: false,
    minSize: 50,
  }),
  textColumn<AutoRuleRow>({
    id: 'template',
    title: 'Template',
    value: ({ rule }) => rule.valueTemplate,
    cell: ({ rule }) => <ValueBadge text={rule.valueTemplate} className="font-mono" />,
    isSortable: false,
    minSize: 80,
  }),
  remarkColumn<AutoRuleRow>({ id: 'description', title: 'Description', value: ({ rule }) => rule.description }),
];

/**
 * Shows the rules of the top-level labels in `data` and of all labels below them, in the order in which they are
 * applied.
 */
export function AutoRulesDataTable({ data, ...props }: ReadyTableProps<LabelConfig>) {
  // The rules are collected again only when `data` is another array. A label changed in place
  // would leave the old rows on the screen. The subtitle counts these rows, so a search does not
  // change it.
  const rows = useMemo(() => collectAutoLabelRules(data), [data]);
  return (
    <FullscreenTable
      fullscreenTitle="Auto-Apply Rules"
      {...props}
      data={rows}
      columns={columns}
      placeholder="Search rules..."
      emptyContent="No auto-apply rules configured"
      subtitle={`${rows.length} ${rows.length === 1 ? 'rule' : 'rules'}`}
      buttonLabel="View Fullscreen"
    />
  );
}
