/*
 * Holds the colors, text styles and small layout components from which the bodies of the cards are
 * built. The components keep no state and turn their props straight into markup, and the larger
 * ones are made of the smaller ones: Pills uses StatusBadge, Bullets uses Lines, CodeBox uses
 * FaintBox and SimpleTable uses Frame.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { styled } from '@/components/ui/styled.tsx';

/**
 * A card passes one of these pairs as its brandColor. Each entry needs both a light and a dark
 * value, because a color that is readable on one background can vanish on the other, as black does
 * on a dark one.
 */
export const BRAND = {
  gmail: { light: '#EA4335', dark: '#F87171' },
  slack: { light: '#611F69', dark: '#E0A2EA' },
  stripe: { light: '#635BFF', dark: '#A5A0FF' },
  googleCalendar: { light: '#4285F4', dark: '#93B5F8' },
  linear: { light: '#5E6AD2', dark: '#8B92E8' },
  github: { light: '#24292e', dark: '#f0f6fc' },
  vercel: { light: '#000000', dark: '#ffffff' },
  notion: { light: '#000000', dark: '#ffffff' },
};

export const TINTS = {
  success: 'bg-success/10 text-success-text',
  info: 'bg-info/10 text-info-text',
  destructive: 'bg-destructive/10 text-destructive-text',
  accent: 'bg-accent/10 text-accent-text',
  muted: 'bg-foreground/5 text-muted-foreground',
};

/**
 * Derived from TINTS, so a new tint there is at once a valid badge color, and removing one makes
 * the badges that name it fail the type check.
 */
export type BadgeColor = keyof typeof TINTS;

/**
 * Content that is wider than the card scrolls inside the frame instead of widening the card.
 */
export const Frame = styled('div', 'frame', 'overflow-x-auto rounded-[8px] border border-foreground/6');
export const FaintBox = styled('div', 'faint-box', [
  'overflow-x-auto rounded-[8px] border border-foreground/6 bg-foreground/3 px-[16px] py-[12px] leading-relaxed',
]);
export const Headline = styled('p', 'headline', 'text-[14px] font-medium');
export const Prose = styled('p', 'prose', 'leading-relaxed whitespace-pre-wrap');
export const Remark = styled('p', 'remark', 'leading-relaxed whitespace-pre-wrap text-muted-foreground');
export const Caption = styled('p', 'caption', 'text-[11px] text-muted-foreground');

export function StatusBadge({ label, color }: { label: string; color: BadgeColor }) {
  return (
    <span className={cn('inline-block rounded-full px-[8px] py-[2px] font-sans text-[11px] font-medium', TINTS[color])}>
      {label}
    </span>
  );
}

/** Shows each label with its value. The values are aligned in a column. */
export function MetaRows({ rows }: { rows: Record<string, ReactNode> }) {
  return (
    <dl className="space-y-[6px]">
      {Object.entries(rows).map(([label, value]) => (
        <div key={label} className="flex items-baseline gap-[12px]">
          <dt className="w-[80px] shrink-0 text-muted-foreground">{label}</dt>
          <dd className="min-w-0 wrap-anywhere">{value}</dd>
        </div>
      ))}
    </dl>
  );
}

/**
 * Without labels the result is false, which React renders as nothing, so no empty row takes up
 * space. Each label is also the React key and must occur once in the list.
 */
export function Pills({ labels }: { labels: string[] }) {
  return (
    labels.length > 0 && (
      <div className="flex flex-wrap gap-1.5">
        {labels.map((label) => (
          <StatusBadge key={label} label={label} color="muted" />
        ))}
      </div>
    )
  );
}

export function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <section className="space-y-[4px]">
      <h3 className="font-medium">{title}</h3>
      {children}
    </section>
  );
}

/**
 * The text of a line is its React key, so two equal lines in one list would clash.
 */
export function Lines({ lines, className }: { lines: string[]; className?: string }) {
  return (
    <ul className={cn('space-y-[2px] text-muted-foreground', className)}>
      {lines.map((line) => (
        <li key={line}>{line}</li>
      ))}
    </ul>
  );
}

export function Bullets({ lines }: { lines: string[] }) {
  return <Lines lines={lines} className="list-disc pl-[18px]" />;
}

/**
 * The width "w-max" lets the code grow to its longest line without wrapping, and the scrolling of
 * FaintBox then takes up the excess.
 */
export function CodeBox({ children }: { children: ReactNode }) {
  return (
    <FaintBox>
      <pre className="w-max font-mono [font-variant-ligatures:none]">{children}</pre>
    </FaintBox>
  );
}

/**
 * Rows and cells have their position as key, which suits a table that is not reordered and allows
 * equal cells. Headers use their text and must differ. The cells of a row are matched to the
 * headers by order alone.
 */
export function SimpleTable({
  headers,
  rows,
  className,
}: {
  headers: string[];
  rows: ReactNode[][];
  className?: string;
}) {
  return (
    <Frame className={className}>
      <table className="data-grid">
        <thead className="bg-foreground/2 text-left text-muted-foreground">
          <tr>
            {headers.map((header) => (
              <th key={header} className="font-medium">
                {header}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {rows.map((cells, row) => (
            <tr key={row}>
              {cells.map((cell, column) => (
                <td key={column}>{cell}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </Frame>
  );
}
