/*
 * Provides the frame of a settings group and the parts that go into it. The card puts its
 * separators between the children that remain after empty ones are removed, so callers can write
 * conditional rows without handling the lines.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Children, type ComponentProps, Fragment, isValidElement } from 'react';
import { styled } from '@/components/ui/styled.tsx';
import { settingsUI } from './settings-ui.ts';

export interface SettingsCardProps extends ComponentProps<'div'> {
  /** Draws a line between the rows. */
  divided?: boolean;
}

export function SettingsCard({ divided = true, className, children, ...props }: SettingsCardProps) {
  // `toArray` drops null and booleans but keeps 0 and empty strings, which `count && <Row />` can
  // produce. The filter removes those too. A fragment counts as one row, so no lines appear inside
  // it.
  const rows = Children.toArray(children).filter(Boolean);
  return (
    <div data-slot="settings-card" className={cn(settingsUI.card, className)} {...props}>
      {rows.map((row, index) => (
        <Fragment key={isValidElement(row) ? row.key : index}>
          {divided && index > 0 && <div data-slot="settings-separator" className="mx-4 h-px bg-foreground/6" />}
          {row}
        </Fragment>
      ))}
    </div>
  );
}

export const SettingsCardContent = styled('div', 'settings-card-content', settingsUI.inset);

export const SettingsCardFooter = styled('div', 'settings-card-footer', [
  'flex items-center justify-end gap-2 border-t px-4 py-3',
]);

/** Shown in a card that has no rows. */
export const SettingsCardNote = styled('div', 'settings-card-note', [
  'flex flex-col gap-1 px-4 py-8 text-center text-sm text-muted-foreground [&_small]:text-xs',
  '[&_code]:rounded-sm [&_code]:bg-foreground/5 [&_code]:px-1 [&_code]:font-mono',
]);
