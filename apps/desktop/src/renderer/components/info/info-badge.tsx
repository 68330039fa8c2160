/*
 * Shows short texts as coloured badges. Info_Badge draws a badge in a given colour, and
 * Info_StatusBadge looks up the colour and text for a permission status and leaves the drawing to
 * Info_Badge.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps, ReactNode } from 'react';

/**
 * The tinted colours set --shadow-color next to their shadow class, so a new tinted colour needs
 * both.
 */
const BADGE_COLORS = {
  success: 'bg-success/8 text-success-text shadow-tinted [--shadow-color:var(--success-rgb)]',
  warning: 'bg-info/8 text-info-text shadow-tinted [--shadow-color:var(--info-rgb)]',
  destructive: 'bg-destructive/8 text-destructive-text shadow-tinted [--shadow-color:var(--destructive-rgb)]',
  default: 'bg-foreground/10 text-foreground/70 shadow-tinted [--shadow-color:var(--foreground-rgb)]',
  muted: 'bg-background text-foreground/70 shadow-minimal',
};

export type BadgeColor = keyof typeof BADGE_COLORS;
export type PermissionStatus = 'allowed' | 'blocked' | 'requires-permission';

/**
 * The Record type makes the compiler demand an entry for each status. For example,
 * 'requires-permission' appears as "Ask" in the warning colour.
 */
const statusConfig: Record<PermissionStatus, { label: string; color: BadgeColor }> = {
  allowed: { label: 'Allowed', color: 'success' },
  blocked: { label: 'Blocked', color: 'destructive' },
  'requires-permission': { label: 'Ask', color: 'warning' },
};

export interface Info_BadgeProps extends ComponentProps<'span'> {
  color?: BadgeColor;
  icon?: ReactNode;
}

/**
 * `color` and `children` are left out because the status determines them. Only the text can be
 * replaced, through `label`.
 */
export interface Info_StatusBadgeProps extends Omit<Info_BadgeProps, 'color' | 'children'> {
  status?: PermissionStatus | null;
  label?: string;
}

export function Info_Badge({ color = 'default', icon, className, children, ...props }: Info_BadgeProps) {
  return (
    <span
      className={cn(
        'inline-flex items-center gap-1.5 rounded-[5px] px-2 py-0.5 text-xs font-medium whitespace-nowrap',
        BADGE_COLORS[color],
        className,
      )}
      {...props}
    >
      {icon && <span className="shrink-0">{icon}</span>}
      {children}
    </span>
  );
}

/**
 * A `label` changes the text but not the colour: 'blocked' with the label "Denied" is still drawn
 * as destructive.
 */
export function Info_StatusBadge({ status, label, ...props }: Info_StatusBadgeProps) {
  const config = statusConfig[status ?? 'allowed'];
  return (
    <Info_Badge color={config.color} {...props}>
      {label ?? config.label}
    </Info_Badge>
  );
}
