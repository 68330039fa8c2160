/*
 * Defines four sample cards for planning work: a form, an issue, a scheduled task and a board.
 * Each `face` turns its data into card parts, and two helpers at the end draw the repeated pieces,
 * one form control and one board column. Texts that look computed, such as run times and readable
 * schedules, are mostly sample strings; the board's total and its remainders are worked out from
 * the counts.
 */
import type { ActionCardProps } from '@zorva-agent/ui/cards/action-card.tsx';
import { CircleDot, ClipboardList, Clock, LayoutGrid } from 'lucide-react';
import { Input } from '@/components/ui/input.tsx';
import { Textarea } from '@/components/ui/textarea.tsx';
import { text, toggle } from '../registry/define-entry.ts';
import { defineCard, type Texts } from './define-card.tsx';
import {
  type BadgeColor,
  BRAND,
  Caption,
  CodeBox,
  FaintBox,
  Headline,
  Lines,
  MetaRows,
  Pills,
  Remark,
  Section,
  StatusBadge,
} from './kit.tsx';

/**
 * `label` is also the React key of the field, so it must be unique within a form. `options` is
 * read for the type 'select' alone.
 */
interface FormField {
  label: string;
  type: 'text' | 'textarea' | 'select';
  placeholder?: string;
  options?: string[];
}

/**
 * The two picked fields take their types from the card component, so they follow any change made
 * there.
 */
interface Issue
  extends
    Texts<'issueKey' | 'title' | 'description' | 'status' | 'priority' | 'assignee'>,
    Pick<ActionCardProps, 'brandColor' | 'sourceConnected'> {
  statusColor: BadgeColor;
  labels: string[];
}

/**
 * `count` is the full size of the column, while `items` may hold just the first few titles or be
 * missing. Keep `count` at least as large as the list.
 */
interface BoardColumn {
  name: string;
  count: number;
  items?: string[];
}

/**
 * Used both to cut the list and to work out the remainder in `Column`; the two must use the same
 * number.
 */
const ITEMS_SHOWN = 3;

export const formCard = defineCard<{ title: string; fields: FormField[] }>({
  id: 'form',
  name: 'Form Input',
  description: 'Interactive form with text inputs, selects, and textareas',
  // Each control sits inside its `label` element, which ties the two together without an id, so a
  // click on the text focuses the control.
  face: ({ title, fields }) => ({
    icon: ClipboardList,
    title,
    actions: { Clear: 'Clear', Submit: 'Submit' },
    body: fields.map((field) => (
      <label key={field.label} className="grid gap-1.5">
        <span className="font-medium">{field.label}</span>
        <FieldControl {...field} />
      </label>
    )),
  }),
  props: { title: text('New Issue', 'Form title', 'Form title') },
  mockData: () => ({ fields: [{ label: 'Name', type: 'text', placeholder: 'Name' }] }),
  variants: [
    {
      name: 'Issue Form',
      description: 'Bug report form',
      props: {
        title: 'Report a Bug',
        fields: [
          { label: 'Title', type: 'text', placeholder: 'Brief description...' },
          {
            label: 'Priority',
            type: 'select',
            placeholder: 'Select priority',
            options: ['Critical', 'High', 'Medium', 'Low'],
          },
          { label: 'Description', type: 'textarea', placeholder: 'Steps to reproduce...' },
        ],
      },
    },
    {
      name: 'Contact Form',
      description: 'Simple contact form',
      props: {
        title: 'Contact Us',
        fields: [
          { label: 'Name', type: 'text', placeholder: 'Your name' },
          { label: 'Email', type: 'text', placeholder: 'you@example.com' },
          { label: 'Message', type: 'textarea', placeholder: 'How can we help?' },
        ],
      },
    },
  ],
});

export const issueCard = defineCard<Issue>({
  id: 'issue',
  name: 'Issue / Task',
  description: 'Project management issue card with Linear/Jira branding',
  // A colour set on the issue wins over the default one. The headline is drawn only if there is a
  // title, so an issue without one starts with its description.
  face: (issue) => ({
    icon: CircleDot,
    title: issue.issueKey,
    tag: <StatusBadge label={issue.status} color={issue.statusColor} />,
    brandColor: issue.brandColor ?? BRAND.linear,
    sourceConnected: issue.sourceConnected,
    actions: { Copy: 'Copy', 'Create Issue': 'Create issue' },
    body: (
      <>
        {issue.title && <Headline>{issue.title}</Headline>}
        <Remark>{issue.description}</Remark>
        <MetaRows
          rows={{ Priority: issue.priority, Assignee: issue.assignee, Labels: <Pills labels={issue.labels} /> }}
        />
      </>
    ),
  }),
  props: { issueKey: text('ENG-142', 'Issue key', 'ENG-123'), sourceConnected: toggle(true, 'Source connected') },
  // There is no title here, so this data shows the card without its headline.
  mockData: () => ({
    description: 'Implement feature',
    status: 'Todo',
    statusColor: 'muted',
    priority: 'Medium',
    assignee: 'Unassigned',
    labels: [],
  }),
  variants: [
    {
      name: 'In Progress',
      description: 'Active issue',
      props: {
        title: 'Add action card components to playground',
        description: 'Build one branded card for every proposed action, and show its samples in the playground.',
        status: 'In Progress',
        statusColor: 'info',
        priority: 'High',
        assignee: 'Mika Orrell',
        labels: ['frontend', 'design-system'],
      },
    },
    {
      name: 'Bug Report',
      description: 'Critical bug',
      props: {
        issueKey: 'BUG-89',
        title: 'Payment webhook fails for EUR currency',
        description: 'Payments in EUR are answered with a 500. USD is fine. About 12% of transactions are affected.',
        status: 'Critical',
        statusColor: 'destructive',
        priority: 'Urgent',
        assignee: 'Ren Halvik',
        labels: ['bug', 'payments', 'p0'],
      },
    },
  ],
});

export const cronCard = defineCard<
  Texts<'name' | 'expression' | 'humanReadable' | 'lastStatus'> & { nextRuns: string[] }
>({
  id: 'cron',
  name: 'Cron / Schedule',
  description: 'Scheduled task with cron expression and next runs',
  // `expression` is shown as it is and never parsed. `humanReadable` and `nextRuns` are separate
  // strings, so all three must be changed together. In the daily variant, '0 2 * * *' means minute
  // 0 of hour 2, which matches 'Every day at 2:00 AM', and mapping 10, 11 and 12 gives three runs
  // from Feb 10 to Feb 12, right after the last run on Feb 9.
  face: ({ name, expression, humanReadable, lastStatus, nextRuns }) => ({
    icon: Clock,
    title: name,
    tag: humanReadable,
    actions: { Disable: 'Disable', 'Edit Schedule': 'Edit', 'Run Now': 'Run now' },
    body: (
      <>
        <CodeBox>{expression}</CodeBox>
        <MetaRows rows={{ 'Last Run': lastStatus }} />
        <Section title="Next 3 runs">
          <Lines lines={nextRuns} />
        </Section>
      </>
    ),
  }),
  props: { name: text('Database Backup', 'Task name', 'Backup') },
  mockData: () => ({
    expression: '* * * * *',
    humanReadable: 'Every minute',
    nextRuns: ['Now'],
    lastStatus: 'Never run',
  }),
  variants: [
    {
      name: 'Daily Backup',
      description: 'Nightly backup task',
      props: {
        expression: '0 2 * * *',
        humanReadable: 'Every day at 2:00 AM',
        nextRuns: [10, 11, 12].map((day) => `Feb ${day}, 2026 at 2:00 AM`),
        lastStatus: 'Completed — Feb 9, 2026 at 2:00 AM (took 4m 32s)',
      },
    },
    {
      name: 'Hourly Sync',
      description: 'Frequent sync task',
      props: {
        name: 'Data Sync',
        expression: '0 * * * *',
        humanReadable: 'Every hour',
        nextRuns: [3, 4, 5].map((hour) => `Feb 9, 2026 at ${hour}:00 PM`),
        lastStatus: 'Completed — Feb 9, 2026 at 2:00 PM (took 14s)',
      },
    },
  ],
});

export const kanbanCard = defineCard<{ title: string; columns: BoardColumn[] }>({
  id: 'kanban',
  name: 'Kanban Board',
  description: 'Visual status board with columns and items',
  // The total adds up the `count` fields, not the listed titles: the variant gives 5 + 3 + 2 + 8 =
  // 18, although it lists only 11 titles. The initial 0 lets an empty board give 0, where `reduce`
  // would otherwise throw. Column names serve as keys and must differ.
  face: ({ title, columns }) => ({
    icon: LayoutGrid,
    title,
    tag: `${columns.reduce((sum, { count }) => sum + count, 0)} items`,
    actions: { Copy: 'Copy', 'Create Report': 'Report', 'Open in Linear': 'Open' },
    body: (
      <div className="flex gap-[12px]">
        {columns.map((column) => (
          <Column key={column.name} {...column} />
        ))}
      </div>
    ),
  }),
  props: { title: text('Sprint 24', 'Board title', 'Sprint Board') },
  // Columns without `items` show just a name and a number.
  mockData: () => ({
    columns: [
      { name: 'Todo', count: 3 },
      { name: 'Done', count: 1 },
    ],
  }),
  variants: [
    {
      name: 'Sprint Board',
      description: 'Current sprint overview',
      props: {
        columns: [
          { name: 'Backlog', count: 5, items: ['Export to CSV', 'Audit log', 'Faster search'] },
          { name: 'In Progress', count: 3, items: ['Action cards', 'Retry failed webhooks', 'Dark theme'] },
          { name: 'Review', count: 2, items: ['Rate limits', 'New sign-in page'] },
          { name: 'Done', count: 8, items: ['Invoice PDF', 'Team invites', 'Status page'] },
        ],
      },
    },
  ],
});

/**
 * Picks the control for a field. The controls hold their own values, and nothing here reads what
 * is typed or chosen.
 */
function FieldControl({ type, placeholder, options = [] }: FormField) {
  // The fixed sizing keeps the box at three rows, whatever the length of the text.
  if (type === 'textarea')
    return <Textarea rows={3} placeholder={placeholder} className="field-sizing-fixed resize-none" />;
  // Any type other than the two named in these tests ends up as a plain input, including one added
  // to the union later.
  if (type !== 'select') return <Input placeholder={placeholder} />;
  // The placeholder becomes a first option with an empty value. The others have no `value`, so
  // their text is their value and, as the key, must be unique. A field with four options thus
  // lists five entries.
  return (
    <select className="focus-ring h-9 rounded-md border border-foreground/15 bg-background px-2">
      <option value="">{placeholder ?? 'Select...'}</option>
      {options.map((option) => (
        <option key={option}>{option}</option>
      ))}
    </select>
  );
}

/**
 * Shows at most three titles and then the number left over: a count of 5 gives '+2 more', 8 gives
 * '+5 more', and 3 or less gives no such line. The remainder comes from `count`, so it is right
 * only if a column with more than three items lists at least three.
 */
function Column({ name, count, items = [] }: BoardColumn) {
  // `min-w-0` lets a column shrink below the width of its text; without it, long titles would
  // widen the column instead of being truncated.
  return (
    <div className="min-w-0 flex-1 space-y-[6px]">
      <Caption className="flex justify-between gap-1">
        <span className="truncate font-medium">{name}</span>
        <span className="tabular-nums">{count}</span>
      </Caption>
      {items.slice(0, ITEMS_SHOWN).map((item) => (
        <FaintBox key={item} className="truncate px-[8px] py-[4px] text-[11px]">
          {item}
        </FaintBox>
      ))}
      {count > ITEMS_SHOWN && <Caption className="text-center text-[10px]">+{count - ITEMS_SHOWN} more</Caption>}
    </div>
  );
}
