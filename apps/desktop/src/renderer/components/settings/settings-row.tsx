import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { settingsUI } from './settings-ui.ts';

interface SettingsRowLabelProps {
  label: ReactNode;
  description?: string;
  className?: string;
}

export interface SettingsRowProps extends SettingsRowLabelProps {
  children?: ReactNode;
  /** Shown after the children. */
  action?: ReactNode;
  /** Makes the whole row a button. */
  onClick?: () => void;
  inCard?: boolean;
}

export function SettingsRow({ label, description, onClick, ...props }: SettingsRowProps) {
  const title = (
    <>
      <span className={cn('block', settingsUI.label)}>{label}</span>
      {description && (
        <span title={description} className={cn('block truncate', settingsUI.description)}>
          {description}
        </span>
      )}
    </>
  );
  return <RowLayout title={title} onClick={onClick} {...props} />;
}

/** A title, and a description that may have several lines. */
export function SettingsRowLabel({ label, description, className }: SettingsRowLabelProps) {
  return (
    <span className={cn('block', className)}>
      <span className={cn('block', settingsUI.label)}>{label}</span>
      {description && <span className={cn('block', settingsUI.description)}>{description}</span>}
    </span>
  );
}

/** Text on the left and controls on the right. If there is no space for the text, the controls move below it. */
export function RowLayout(props: Omit<SettingsRowProps, 'label' | 'description'> & { title: ReactNode }) {
  const { title, children, action, onClick, inCard = true, className } = props;
  const Element = onClick ? 'button' : 'div';
  return (
    <Element
      data-slot="settings-row"
      type={onClick && 'button'}
      onClick={onClick && (() => onClick())}
      className={cn(
        'flex w-full flex-wrap items-center gap-x-4 gap-y-2',
        inCard ? settingsUI.inset : 'py-3',
        onClick && ['cursor-pointer', settingsUI.pressable],
        className,
      )}
    >
      <div className="min-w-0 flex-1 basis-24">{title}</div>
      {(children || action) && (
        <div className="flex max-w-full shrink-0 items-center gap-2">
          {children}
          {action}
        </div>
      )}
    </Element>
  );
}
