/*
 * Draws the options of a settings popover as a list box, with a search field if the caller passes
 * a placeholder for it. The search text is the only state, and it narrows the options again in
 * each render. The chosen value belongs to the caller, which learns of clicks and hovering through
 * callbacks and must close the popover itself. Escape does not close the popover while an input
 * method is composing text.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { Check, Search } from 'lucide-react';
import { useRef, useState } from 'react';
import { PopoverContent } from '@/components/ui/popover.tsx';
import { settingsUI } from './settings-ui.ts';

export interface SettingsMenuSelectOption<Value extends string = string> {
  /**
   * Must be unique within the options, because it is also the React key of the row.
   */
  value: Value;
  label: string;
  description?: string;
}

interface OptionListProps<Value extends string> {
  /** For screen readers. */
  label: string;
  /**
   * A plain string and not `Value`, so it may be a text that matches no option. Then no row is
   * marked.
   */
  value: string;
  options: readonly SettingsMenuSelectOption<Value>[];
  onChoose: (value: Value) => void;
  /**
   * Receives null when the pointer leaves the popover. A choice calls only `onChoose`, so a caller
   * that shows a preview must end it then.
   */
  onHover?: (value: Value | null) => void;
  /** If set, the list has a search field. */
  searchPlaceholder?: string;
  /**
   * Shown when the search finds nothing, and also when there are no options at all.
   */
  emptyText: string;
  width: number;
}

/** The content of a popover. The caller must create it anew for each opening, so that the search text is empty. */
export function OptionList<Value extends string>(props: OptionListProps<Value>) {
  const { label, value, options, onChoose, onHover, searchPlaceholder, emptyText, width } = props;
  const [search, setSearch] = useState('');
  // Stays null if no listed option has the current value.
  const chosen = useRef<HTMLButtonElement>(null);
  const listed = options.filter((option) => matches(option, search));

  // Runs when the popover is about to place its first focus. With a search field, or without a
  // chosen row, the default focus is kept, so the user can type at once. Otherwise the chosen row
  // gets the focus, so the keyboard starts there.
  function startAtChosen(event: Event) {
    chosen.current?.scrollIntoView({ block: 'nearest' });
    if (searchPlaceholder || !chosen.current) return;
    // Without this, the popover would move the focus to its first focusable element afterwards.
    event.preventDefault();
    // The row was already scrolled into view above, so focusing must not scroll a second time.
    chosen.current.focus({ preventScroll: true });
  }

  return (
    <PopoverContent
      align="end"
      aria-label={label}
      style={{ width }}
      className="flex max-h-(--radix-popper-available-height) max-w-(--radix-popper-available-width) flex-col p-0"
      onOpenAutoFocus={startAtChosen}
      onEscapeKeyDown={(event) => isComposing(event) && event.preventDefault()}
      onPointerLeave={() => onHover?.(null)}
    >
      {searchPlaceholder && (
        <label className="flex items-center gap-2 border-b px-3">
          <Search className="size-3.5 shrink-0 text-muted-foreground" />
          <input
            value={search}
            onChange={(event) => setSearch(event.target.value)}
            aria-label={searchPlaceholder}
            placeholder={searchPlaceholder}
            className="h-9 min-w-0 flex-1 text-sm outline-none"
          />
        </label>
      )}
      {listed.length === 0 ? (
        <p className={cn('py-5 text-center', settingsUI.description)}>{emptyText}</p>
      ) : (
        <div
          role="listbox"
          aria-label={label}
          className="flex max-h-72 scroll-py-1 flex-col gap-0.5 overflow-y-auto p-1"
        >
          {listed.map((option) => (
            <button
              key={option.value}
              ref={option.value === value ? chosen : undefined}
              type="button"
              role="option"
              aria-selected={option.value === value}
              onClick={() => onChoose(option.value)}
              onPointerEnter={() => onHover?.(option.value)}
              className={cn(
                settingsUI.pressable,
                'flex items-center gap-2 rounded-md px-2.5 py-1.5 enabled:hover:bg-foreground/5 aria-selected:bg-foreground/3',
              )}
            >
              <span className="min-w-0 flex-1 wrap-anywhere">
                <span className={cn('block', settingsUI.label)}>{option.label}</span>
                {option.description && (
                  <span className={cn('block', settingsUI.descriptionSmall)}>{option.description}</span>
                )}
              </span>
              {option.value === value && <Check className="size-4 shrink-0" />}
            </button>
          ))}
        </div>
      )}
    </PopoverContent>
  );
}

/**
 * Ignores case and looks in all three texts. A model with a friendly label can thus still be found
 * by its id: "SONNET" matches the value "claude-3.5-sonnet". A search of only spaces keeps every
 * option.
 */
function matches({ label, value, description = '' }: SettingsMenuSelectOption, search: string): boolean {
  return (
    !search.trim() || [label, value, description].some((text) => text.toLowerCase().includes(search.toLowerCase()))
  );
}
