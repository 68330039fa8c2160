import type { LabelConfig, LabelValueType } from '@zorva-agent/core';
import { resolveEntityColor } from '@zorva-agent/shared/colors';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { CalendarDays, Hash, Type } from 'lucide-react';
import { useTheme } from '@/context/theme.tsx';

const CIRCLE_SIZES = { xs: 4, sm: 6, md: 8, lg: 10, xl: 12 };

const VALUE_TYPE_ICONS = new Map([
  ['number', Hash],
  ['date', CalendarDays],
  ['string', Type],
]);

interface LabelIconProps {
  label: Pick<LabelConfig, 'id' | 'color'>;
  size?: keyof typeof CIRCLE_SIZES;
  /** Marks a label that has other labels below it. */
  hasChildren?: boolean;
  className?: string;
}

/** Returns the label's colour as CSS for the current theme. Returns undefined for a label without a colour. */
export function useLabelColor({ color }: Pick<LabelConfig, 'color'>): string | undefined {
  const { isDark } = useTheme();
  return color ? resolveEntityColor(color, isDark) : undefined;
}

export function LabelIcon({ label, size = 'sm', hasChildren, className }: LabelIconProps) {
  const color = useLabelColor(label);
  const diameter = CIRCLE_SIZES[size];
  const centre = { cx: diameter / 2, cy: diameter / 2 };
  return (
    <svg
      aria-hidden
      width={diameter}
      height={diameter}
      viewBox={`0 0 ${diameter} ${diameter}`}
      className={cn('shrink-0', !color && 'opacity-40', className)}
      style={{ color }}
    >
      <circle {...centre} r={diameter / 2 - 1} fill="currentColor" />
      {hasChildren && <circle {...centre} r={1} fill="color-mix(in srgb, var(--background) 85%, currentColor)" />}
    </svg>
  );
}

/** The icon for the type of a label's value, such as a date. It is shown until the label has a value. */
export function LabelValueTypeIcon({
  valueType,
  size = 11,
  className,
}: {
  valueType?: LabelValueType;
  size?: number;
  className?: string;
}) {
  const Icon = valueType && VALUE_TYPE_ICONS.get(valueType);
  return Icon ? <Icon aria-hidden size={size} className={cn('shrink-0 opacity-45', className)} /> : null;
}
