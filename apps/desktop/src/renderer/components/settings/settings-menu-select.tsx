/*
 * Renders a controlled dropdown: the caller owns the chosen value, and the component itself holds
 * just whether the menu is open. The trigger shows the label of the chosen option, and the list
 * exists while the menu is open. A choice goes to the caller and then closes the menu through the
 * same function that the popover uses, so a hover preview ends either way. A row variant places
 * the same dropdown beside a label.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronDown } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { Popover, PopoverTrigger } from '@/components/ui/popover.tsx';
import { type SettingsMenuSelectOption, OptionList } from './option-list.tsx';
import { RowLayout, SettingsRowLabel } from './settings-row.tsx';

/**
 * With 8 options the list has no search field by default; with 9 it has one.
 */
const MOST_WITHOUT_SEARCH = 8;

export interface SettingsMenuSelectProps<Value extends string> {
  /** Empty if nothing is chosen. */
  value: Value | '';
  onValueChange: (value: Value) => void;
  options: readonly SettingsMenuSelectOption<Value>[];
  /** For screen readers. */
  name?: string;
  placeholder?: string;
  disabled?: boolean;
  menuWidth?: number;
  /**
   * Receives the option under the pointer, for example to show a preview of it. Receives null when the preview must
   * end.
   */
  onHover?: (value: Value | null) => void;
  /** By default, only long lists have a search field. */
  searchable?: boolean;
  searchPlaceholder?: string;
  className?: string;
}

export interface SettingsMenuSelectRowProps<Value extends string> extends SettingsMenuSelectProps<Value> {
  label: ReactNode;
  description?: string;
  inCard?: boolean;
}

export function SettingsMenuSelect<Value extends string>({
  value,
  onValueChange,
  options,
  name,
  placeholder = 'Select...',
  disabled,
  menuWidth = 280,
  onHover,
  searchable = options.length > MOST_WITHOUT_SEARCH,
  searchPlaceholder = 'Search...',
  className,
}: SettingsMenuSelectProps<Value>) {
  const [isOpen, setOpen] = useState(false);
  // Stays undefined for an empty value and for a value that is not among the options. The trigger
  // then shows the placeholder in muted text.
  const chosenLabel = options.find((option) => option.value === value)?.label;

  function changeOpen(next: boolean) {
    setOpen(next);
    // Ends the preview on every close, so the caller does not depend on the list to report that
    // the pointer has left.
    if (!next) onHover?.(null);
  }

  return (
    <Popover open={isOpen} onOpenChange={changeOpen}>
      <PopoverTrigger
        role="combobox"
        aria-label={name ?? placeholder}
        disabled={disabled}
        className={cn(
          'focus-ring flex h-8 max-w-60 min-w-0 items-center gap-1.5 rounded-lg border border-foreground/10 pr-2 pl-3 text-sm transition-colors select-none',
          'enabled:hover:bg-foreground/3 disabled:cursor-not-allowed disabled:opacity-50 data-[state=open]:bg-foreground/3',
          className,
        )}
      >
        <span className={cn('truncate', !chosenLabel && 'text-muted-foreground')}>{chosenLabel || placeholder}</span>
        <ChevronDown className="size-3.5 shrink-0 opacity-50" />
      </PopoverTrigger>
      {isOpen && (
        <OptionList
          {...{ value, options, onHover }}
          label={name ?? placeholder}
          searchPlaceholder={searchable ? searchPlaceholder : undefined}
          emptyText="No results found"
          width={menuWidth}
          onChoose={(next) => {
            // The value goes out before the menu closes. When onHover then receives null, the
            // caller has already been told the new value and need not fall back to the old one.
            onValueChange(next);
            changeOpen(false);
          }}
        />
      )}
    </Popover>
  );
}

/**
 * A plain text label also names the dropdown for screen readers, unless the props contain a name
 * of their own. With any other label and no name, the placeholder is the spoken name. The
 * className goes to the row and not to the trigger.
 */
export function SettingsMenuSelectRow<Value extends string>(props: SettingsMenuSelectRowProps<Value>) {
  const { label, description, inCard, className, ...select } = props;
  return (
    <RowLayout title={<SettingsRowLabel {...{ label, description }} />} {...{ inCard, className }}>
      <SettingsMenuSelect name={typeof label === 'string' ? label : undefined} {...select} />
    </RowLayout>
  );
}
