import type { RowData } from '@tanstack/react-table';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useCopy } from '@zorva-agent/ui/lib/use-copy.ts';
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { ReactNode } from 'react';
import { toast } from 'sonner';
import { type ColumnDef, type Row, SortableHeader } from '@/components/ui/data-table.tsx';
import { Info_Badge } from './info-badge.tsx';

interface ColumnOptions<Data extends RowData> {
  id: string;
  title: string;
  /** The text by which the column is sorted and searched. */
  value: (data: Data) => string | null | undefined;
  cell: (data: Data, row: Row<Data>) => ReactNode;
  isSortable?: boolean;
  minSize?: number;
  fillWidth?: boolean;
}

export function textColumn<Data extends RowData>(options: ColumnOptions<Data>): ColumnDef<Data> {
  const { id, title, value, cell, isSortable = true, minSize = 120, fillWidth } = options;
  return {
    id,
    // Returns an empty text instead of nothing, because the table does not search a column whose first row has no text.
    accessorFn: (data) => value(data) ?? '',
    header: isSortable ? ({ column }) => <SortableHeader column={column} title={title} /> : title,
    cell: ({ row }) => cell(row.original, row),
    minSize,
    meta: { fillWidth, truncate: fillWidth },
  };
}

/** A column for remarks. Each remark is on one line, in the width that the other columns leave. */
export function remarkColumn<Data extends RowData>(
  options: Pick<ColumnOptions<Data>, 'id' | 'title' | 'value'>,
  whenEmpty: ReactNode = <Dash />,
): ColumnDef<Data> {
  const cell = (data: Data) => {
    const text = options.value(data);
    return (
      <div title={text ?? undefined} className="w-0 min-w-full truncate text-foreground/70">
        {text || whenEmpty}
      </div>
    );
  };
  return textColumn({ ...options, cell, isSortable: false, fillWidth: true });
}

function Dash() {
  return <span className="text-muted-foreground/60">—</span>;
}

/** Shows a dash if there is no text. */
export function ValueBadge({ text, className }: { text?: string; className?: string }) {
  if (!text) return <Dash />;
  return (
    <Info_Badge color="muted" className={className}>
      {text}
    </Info_Badge>
  );
}

const PATTERN_KINDS = {
  permission: {
    width: 'max-w-[240px]',
    hintFrom: 30,
    done: 'パターンをコピーしました',
    failed: 'コピーに失敗しました',
  },
  rule: { width: 'max-w-[200px]', hintFrom: 25, done: 'Pattern copied to clipboard', failed: 'Failed to copy pattern' },
};

/** A click copies the whole pattern, even if a part of it is cut off. */
export function PatternBadge({ pattern, kind }: { pattern: string; kind: keyof typeof PATTERN_KINDS }) {
  const { width, hintFrom, done, failed } = PATTERN_KINDS[kind];
  const { copy } = useCopy();
  return (
    <Hint label={pattern.length >= hintFrom && pattern} className="max-w-md font-mono break-all">
      <button
        type="button"
        className="focus-ring flex cursor-pointer rounded-[5px]"
        onClick={async () => ((await copy(pattern)) ? toast.success(done) : toast.error(failed))}
      >
        <Info_Badge color="muted" className="font-mono select-none hover:text-foreground">
          <span className={cn('truncate', width)}>{pattern}</span>
        </Info_Badge>
      </button>
    </Hint>
  );
}
