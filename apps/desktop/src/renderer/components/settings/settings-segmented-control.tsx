/*
 * Shows the same kind of option list as a radio group in two looks: a compact strip with its own
 * buttons, and a grid of cards built on the shared radio button. Neither keeps state: a click
 * reports the option's value, and the highlight moves when the caller passes that value back.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import type { ReactNode } from 'react';
import { type Choice, RadioButton } from './settings-radio.tsx';
import { settingsUI } from './settings-ui.ts';

export interface SettingsSegmentedOption<Value extends string> {
  /**
   * Also serves as the React key, so it must be unique within one list.
   */
  value: Value;
  label: string;
  icon?: ReactNode;
}

interface SegmentsProps<Value extends string> extends Choice<Value> {
  options: readonly SettingsSegmentedOption<Value>[];
}

export function SettingsSegmentedControl<Value extends string>(props: SegmentsProps<Value> & { size?: 'sm' | 'md' }) {
  // The rest, such as the aria-label, lands on the radiogroup element. If the value matches no
  // option, no button is checked.
  const { value, onValueChange, options, size = 'md', className, ...group } = props;
  return (
    <div
      role="radiogroup"
      className={cn('inline-flex flex-wrap gap-0.5 rounded-lg bg-foreground/5 p-0.5', className)}
      {...group}
    >
      {options.map((option) => (
        <button
          key={option.value}
          type="button"
          role="radio"
          aria-checked={option.value === value}
          onClick={() => onValueChange(option.value)}
          className={cn(
            'focus-ring flex items-center gap-1.5 rounded-md whitespace-nowrap transition-colors select-none [&_svg]:size-3.5',
            size === 'sm' ? 'h-6 px-2 text-xs' : 'h-7 px-2.5 text-sm',
            option.value === value
              ? 'bg-background text-foreground shadow-minimal dark:bg-foreground/10'
              : 'text-muted-foreground hover:bg-foreground/5',
          )}
        >
          {option.icon}
          {option.label}
        </button>
      ))}
    </div>
  );
}

/**
 * The class names are written out in full because Tailwind finds them by scanning the source text;
 * a name joined from a prefix and a number would get no CSS. The keys also define which column
 * counts the card version accepts.
 */
const COLUMNS = { 2: 'grid-cols-2', 3: 'grid-cols-3', 4: 'grid-cols-4' };

export function SettingsSegmentedControlCard<Value extends string>(
  props: SegmentsProps<Value> & { columns?: keyof typeof COLUMNS },
) {
  const { value, onValueChange, options, columns = 3, className, ...group } = props;
  // With the default of 3 columns, a list of 4 options puts the last one on a second row. The
  // background of the chosen card follows the aria-checked attribute that the radio button sets,
  // so it needs no condition here.
  return (
    <div role="radiogroup" className={cn('grid gap-2', COLUMNS[columns], className)} {...group}>
      {options.map((option) => (
        <RadioButton
          key={option.value}
          isChosen={option.value === value}
          onClick={() => onValueChange(option.value)}
          className={cn(settingsUI.card, 'aria-checked:bg-foreground/5')}
        >
          <span className="flex-1 truncate text-sm">{option.label}</span>
          {option.icon}
        </RadioButton>
      ))}
    </div>
  );
}
