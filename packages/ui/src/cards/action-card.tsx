/*
 * Draws a card with a tinted header, a scrolling body and a row of buttons. The card sets its
 * brand colour as a CSS variable on its root element, and the header and the primary buttons
 * inherit it from there. Without a brand colour, their styles fall back to the colours of the
 * theme.
 */
import type { CSSProperties, ReactNode } from 'react';
import { cn } from '../lib/cn.ts';
import { useIsDark } from '../lib/use-is-dark.ts';
import { CopyAction } from '../ui/buttons.tsx';

export interface CardAction {
  /**
   * Also the React key of the button, so labels must be unique within a card.
   */
  label: string;
  variant: 'primary' | 'secondary' | 'ghost';
  onClick: () => void;
  icon?: ReactNode;
  disabled?: boolean;
  /**
   * Tooltip of the disabled button. It has no effect while the button is enabled.
   */
  disabledReason?: string;
}

export interface ActionCardProps {
  icon?: ReactNode;
  title: ReactNode;
  tag?: ReactNode;
  /** The colour of the service that would carry out the action. */
  brandColor?: string | { light: string; dark?: string };
  children: ReactNode;
  actions?: CardAction[];
  /**
   * Height limit of the body in pixels, without the header and the buttons. Longer content
   * scrolls.
   */
  maxHeight?: number;
  /** If false, the primary actions are disabled. */
  sourceConnected?: boolean;
  className?: string;
}

/**
 * The primary text colour is computed from the lightness of the fill. At 0.5, (0.66 - 0.5) * 1000
 * is 160, which is clamped to 1, white. At 0.8 the result is -140, clamped to 0, black. The large
 * factor makes the switch at 0.66 nearly a hard step.
 */
const VARIANTS = {
  // The text is white, or black if the button has a light colour. Some brand colours are white in the dark theme.
  primary:
    'bg-(--fill) text-[color:oklch(from_var(--fill)_clamp(0,(0.66_-_l)*1000,1)_0_0)] [--fill:var(--card-brand,var(--accent))] enabled:hover:opacity-90',
  secondary: 'border bg-background enabled:hover:bg-foreground-3',
  ghost: 'text-muted-foreground enabled:hover:text-foreground',
};

/** Shows something that is ready to be carried out, such as a drafted message, a command or an event. */
export function ActionCard({
  icon,
  title,
  tag,
  brandColor,
  children,
  actions = [],
  maxHeight = 400,
  sourceConnected = true,
  className,
}: ActionCardProps) {
  const isDark = useIsDark();
  // A plain string is used in both themes. An object without a `dark` colour uses `light` in the
  // dark theme too.
  const brand = typeof brandColor === 'object' ? (isDark && brandColor.dark) || brandColor.light : brandColor;
  const style: CSSProperties & { '--card-brand'?: string } = { '--card-brand': brand };

  return (
    <div
      style={style}
      className={cn('overflow-hidden rounded-[10px] bg-background text-[13px] shadow-minimal', className)}
    >
      <div className="flex items-center gap-2 border-b bg-[color-mix(in_srgb,var(--card-brand,var(--accent))_5%,var(--background))] px-4 py-2.5 text-[var(--card-brand,var(--foreground))]">
        {icon}
        <span className="flex-1 truncate font-medium">{title}</span>
        {tag && <span className="max-w-[200px] truncate font-mono text-[11px] text-muted-foreground">{tag}</span>}
      </div>
      <div style={{ maxHeight }} className="response-body overflow-y-auto px-4 py-3 [--edge-fade:12px]">
        {children}
      </div>
      {actions.length > 0 && (
        <div className="flex flex-wrap justify-end gap-2 border-t bg-foreground/2 px-4 py-2">
          {actions.map((action) => {
            // A missing source blocks the primary actions alone; secondary and ghost actions can
            // still be used.
            const lacksSource = action.variant === 'primary' && !sourceConnected;
            const reason = action.disabledReason ?? (lacksSource ? 'Source not connected' : undefined);
            // `disabled` and `disabledReason` must come after the spread, because they replace the
            // action's own values.
            return (
              <ActionButton
                key={action.label}
                {...action}
                disabled={action.disabled || lacksSource}
                disabledReason={reason}
              />
            );
          })}
        </div>
      )}
    </div>
  );
}

// Makes the copy button available as `<ActionCard.CopyAction>`, without an import of its own.
ActionCard.CopyAction = CopyAction;

export function ActionButton({ label, variant, onClick, icon, disabled, disabledReason }: CardAction) {
  return (
    <button
      type="button"
      disabled={disabled}
      title={disabled ? disabledReason : undefined}
      onClick={onClick}
      className={cn(
        'focus-ring inline-flex h-[32px] items-center gap-1.5 rounded-[8px] px-3 text-[12px] font-medium whitespace-nowrap transition select-none disabled:cursor-not-allowed disabled:opacity-50',
        VARIANTS[variant],
      )}
    >
      {icon}
      {label}
    </button>
  );
}
