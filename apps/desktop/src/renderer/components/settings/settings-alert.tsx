/*
 * Draws a highlighted notice with an icon, a title, a description and optional controls. The alert
 * role lets screen readers announce it when it appears.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { TriangleAlert } from 'lucide-react';
import type { ReactNode } from 'react';
import { SettingsRowLabel } from './settings-row.tsx';
import { settingsUI } from './settings-ui.ts';

interface SettingsAlertProps {
  title: string;
  description: string;
  /** Controls that help to solve the problem. */
  children?: ReactNode;
}

/**
 * The text asks for a base width of its own, so in a narrow window the controls wrap below it
 * instead of squeezing it.
 */
export function SettingsAlert({ title, description, children }: SettingsAlertProps) {
  return (
    <div role="alert" className={cn('flex flex-wrap items-center gap-3 rounded-xl bg-info/10', settingsUI.inset)}>
      <TriangleAlert className="mt-0.5 size-4 shrink-0 self-start text-info-text" />
      <SettingsRowLabel label={title} description={description} className="min-w-0 flex-1 basis-40 wrap-anywhere" />
      {children}
    </div>
  );
}
