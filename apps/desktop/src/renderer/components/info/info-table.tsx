import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { styled } from '@/components/ui/styled.tsx';

export interface Info_TableProps {
  children: ReactNode;
  footer?: ReactNode;
  labelWidth?: number;
  className?: string;
}

export interface Info_TableRowProps {
  label: string;
  value?: ReactNode;
  /** Shown instead of `value`. */
  children?: ReactNode;
  className?: string;
}

/** A value that opens something when it is clicked. */
const Link = styled(
  'button',
  'info-link',
  'focus-ring block max-w-full cursor-pointer truncate rounded-xs text-left underline-offset-2 hover:underline',
);

/** Names and their values, for the card of a section. */
export const Info_Table = Object.assign(Table, { Row, Link });

function Table({ children, footer, labelWidth = 120, className }: Info_TableProps) {
  return (
    <div className={className}>
      <dl
        className="grid divide-y divide-border/60 text-sm"
        // The first column also contains the left padding of the rows, so 1rem is added to the width of the labels.
        style={{ gridTemplateColumns: `calc(${labelWidth}px + 1rem) minmax(0, 1fr)` }}
      >
        {children}
      </dl>
      {footer}
    </div>
  );
}

function Row({ label, value, children, className }: Info_TableRowProps) {
  return (
    <div className={cn('col-span-2 grid grid-cols-subgrid px-4 py-2.5', className)}>
      <dt className="text-muted-foreground">{label}</dt>
      <dd className="wrap-anywhere select-text">{children ?? value}</dd>
    </div>
  );
}
