import type { LabelConfig } from '@zorva-agent/core';
import {
  findLabelById,
  formatDisplayValue,
  parseLabelEntry,
  removeLabelAt,
  setLabelValueAt,
} from '@zorva-agent/shared/labels';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronDown } from 'lucide-react';
import { useState, type ComponentProps, type KeyboardEvent } from 'react';
import { LabelIcon, LabelValueTypeIcon, useLabelColor } from './label-icon.tsx';
import { LabelValuePopover, type LabelValuePopoverProps } from './label-value-popover.tsx';

interface LabelBadgeProps extends ComponentProps<'span'> {
  label: LabelConfig;
  value?: string;
  /** "row" is the small variant for the session list. */
  variant?: 'row' | 'badge';
}

type LabelChipProps = LabelBadgeProps & Partial<Omit<LabelValuePopoverProps, 'children'>>;

/**
 * Returns the properties of the chips for a session's labels. A session may have the same label twice, so a change is
 * applied to an entry by its position and not by its id. `label` is undefined if the workspace no longer has it.
 */
export function describeLabels(entries: string[], labels: LabelConfig[], onChange?: (entries: string[]) => void) {
  return entries.map((entry, position) => {
    const { id, rawValue: value } = parseLabelEntry(entry);
    const chip = {
      value,
      onValueChange: (next?: string) => onChange?.(setLabelValueAt(entries, position, next)),
      onRemove: () => onChange?.(removeLabelAt(entries, position)),
    };
    return { id, key: `${position}:${id}`, label: findLabelById(labels, id), chip };
  });
}

/**
 * A label of a session. A click opens the editor for its value. Without `open`, the chip itself remembers whether the
 * editor is open.
 */
export function LabelChip({ label, value, onValueChange, onRemove, open, onOpenChange, ...props }: LabelChipProps) {
  const [isOpen, setOpen] = useState(false);
  return (
    <LabelValuePopover
      label={label}
      value={value}
      onValueChange={onValueChange}
      onRemove={onRemove}
      open={open ?? isOpen}
      onOpenChange={onOpenChange ?? setOpen}
    >
      <LabelBadge label={label} value={value} {...props} />
    </LabelValuePopover>
  );
}

/** This is not a `button` element, because the session list shows it inside a button. */
export function LabelBadge({ label, value, variant = 'badge', className, style, ...props }: LabelBadgeProps) {
  const color = useLabelColor(label) ?? 'var(--foreground)';
  const isSmall = variant === 'row';
  return (
    <span
      role="button"
      tabIndex={0}
      onKeyDown={clickByKey}
      {...props}
      style={{
        ...style,
        color: `color-mix(in oklab, ${color} 20%, var(--foreground))`,
        ...tint(color),
      }}
      className={cn(
        'focus-ring inline-flex shrink-0 cursor-default items-center font-medium whitespace-nowrap outline-none select-none',
        isSmall
          ? 'h-[18px] max-w-[120px] gap-1 rounded-[4px] bg-(--tint)/8 px-1.5 text-[10px] hover:bg-(--tint)/15 aria-expanded:bg-(--tint)/15'
          : 'h-[30px] gap-1.5 rounded-[8px] bg-[color-mix(in_srgb,var(--tint)_var(--share),var(--background))] pr-2 pl-2.5 text-xs [--share:3%] hover:[--share:8%] aria-expanded:[--share:8%]',
        className,
      )}
    >
      {!isSmall && <LabelIcon label={label} size="lg" />}
      <span className="inline-flex min-w-0 items-center gap-[inherit] [mask-image:var(--text-fade)]">
        <span className="max-w-[100px] truncate">{label.name}</span>
        {(value || label.valueType) && <span className="opacity-40">·</span>}
        {value ? (
          <span className="max-w-[120px] truncate font-normal">{formatDisplayValue(value, label.valueType)}</span>
        ) : (
          <LabelValueTypeIcon valueType={label.valueType} size={isSmall ? 10 : 11} />
        )}
        {!isSmall && <ChevronDown aria-hidden className="size-3 shrink-0 opacity-40" />}
      </span>
    </span>
  );
}

function tint(color: string): Record<string, string> {
  return { '--tint': color };
}

function clickByKey(event: KeyboardEvent<HTMLElement>): void {
  if (event.key !== 'Enter' && event.key !== ' ') return;
  event.preventDefault();
  event.currentTarget.click();
}
