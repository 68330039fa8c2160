/*
 * Shows a message in a tinted box with an optional icon beside it. Title and Description are
 * attached to the component itself, so callers need a single import.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ComponentProps, ReactNode } from 'react';
import { styled } from '@/components/ui/styled.tsx';

const alertVariants = {
  warning: 'border-border/50 bg-foreground/5',
  error: 'border-destructive/30 bg-destructive/5',
  info: 'border-info/30 bg-info/5',
  success: 'border-success/30 bg-success/5',
};

export interface Info_AlertProps extends ComponentProps<'div'> {
  variant?: keyof typeof alertVariants;
  inline?: boolean;
  icon?: ReactNode;
}

/**
 * Alert can be used above its definition because function declarations are hoisted. As a const
 * arrow function, it would throw here when the module loads.
 */
export const Info_Alert = Object.assign(Alert, {
  Title: styled('span', 'info-alert-title', 'font-medium'),
  Description: styled('p', 'info-alert-description', 'mt-0.5 wrap-anywhere text-foreground/60'),
});

/**
 * Other div attributes, such as `role`, reach the outer box.
 */
function Alert({ variant = 'warning', inline, icon, className, children, ...props }: Info_AlertProps) {
  return (
    <div
      className={cn(
        'flex gap-2.5 rounded-[10px] border px-[16px] text-sm',
        inline ? 'py-[8px]' : 'py-[12px]',
        alertVariants[variant],
        className,
      )}
      {...props}
    >
      {icon && <span className="flex h-lh shrink-0 items-center text-muted-foreground [&>svg]:size-4">{icon}</span>}
      <div className="min-w-0 flex-1">{children}</div>
    </div>
  );
}
