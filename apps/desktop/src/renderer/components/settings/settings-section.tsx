/*
 * Gives settings pages their structure: sections with a heading, an optional description and an
 * optional action, larger groups with a heading of their own, and a dividing line. It holds no
 * state and places the children as they come.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { type ReactNode, useId } from 'react';
import { styled } from '@/components/ui/styled.tsx';
import { settingsUI } from './settings-ui.ts';

export interface SettingsGroupProps {
  title: string;
  children: ReactNode;
  className?: string;
}

export interface SettingsSectionProps extends SettingsGroupProps {
  description?: ReactNode;
  /**
   * Changes the colour of the heading and nothing else.
   */
  variant?: 'default' | 'danger';
  action?: ReactNode;
}

export function SettingsSection({ title, description, variant, action, className, children }: SettingsSectionProps) {
  // The generated id links the section to its heading. It differs between sections, so two with
  // the same title do not clash.
  const titleId = useId();
  return (
    <section aria-labelledby={titleId} className={cn('flex flex-col gap-3', className)}>
      <div className="flex items-end justify-between gap-4 pl-1">
        <div className="min-w-0">
          <h3 id={titleId} className={cn('text-base font-semibold', variant === 'danger' && 'text-destructive-text')}>
            {title}
          </h3>
          {description && <p className={cn(settingsUI.description, 'mt-0.5 wrap-anywhere')}>{description}</p>}
        </div>
        {action && <div className="shrink-0">{action}</div>}
      </div>
      {children}
    </section>
  );
}

/**
 * Uses an h2, one level above the h3 of a section, so sections placed inside a group keep the
 * heading order.
 */
export function SettingsGroup({ title, className, children }: SettingsGroupProps) {
  return (
    <div className={cn('flex flex-col gap-6', className)}>
      <h2 className="border-b pb-2 text-xs font-semibold tracking-wider text-muted-foreground uppercase">{title}</h2>
      {children}
    </div>
  );
}

export const SettingsDivider = styled('hr', 'settings-divider', 'w-full');
