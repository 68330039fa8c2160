/*
 * Dresses the date picker of react-day-picker in the app's styles and swaps in its own day button
 * and arrow icons. Selection, navigation and the month layout remain the library's work. Callers
 * can adjust single class names, formatters and components, which are merged over the defaults
 * here.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ChevronDown, ChevronLeft, ChevronRight } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { type ChevronProps, type DayButtonProps, DayPicker, type DayPickerProps } from 'react-day-picker';
import { buttonVariants } from './button.tsx';

/**
 * Must accept pointer events again, because the bar that holds both arrows turns them off.
 */
const navigationButton = cn(
  buttonVariants({ variant: 'ghost' }),
  'pointer-events-auto size-(--cell-size) p-0 aria-disabled:opacity-50',
);

/**
 * The arrow bar lies across the caption and lets clicks through to the month and year dropdowns.
 * The caption's side padding keeps one cell free for each arrow. The native select is transparent
 * and covers the visible label, so a click on the label opens it; the focus ring is therefore
 * drawn on its parent.
 */
const calendarClasses: DayPickerProps['classNames'] = {
  months: 'relative flex flex-col gap-4 md:flex-row',
  month: 'flex w-full flex-col gap-3',
  nav: 'pointer-events-none absolute inset-x-0 top-0 flex justify-between',
  button_previous: navigationButton,
  button_next: navigationButton,
  month_caption: 'flex h-(--cell-size) items-center justify-center px-(--cell-size)',
  caption_label: 'flex items-center gap-1 text-sm font-medium select-none',
  dropdowns: 'flex items-center gap-1.5',
  dropdown_root: 'relative rounded-[5px] py-0.5 pr-1 pl-2 shadow-minimal ring-ring has-focus-visible:ring-1',
  dropdown: 'absolute inset-0 opacity-0',
  month_grid: 'w-full',
  weekdays: 'flex',
  weekday: 'flex-1 text-[0.8rem] font-normal text-foreground/40 select-none',
  week: 'mt-2 flex',
  day: 'flex-1 rounded-md p-0 text-center select-none',
  today: 'bg-foreground/5',
  outside: 'text-foreground/25 aria-selected:text-foreground/40',
  disabled: 'text-foreground/25 opacity-50',
  hidden: 'invisible',
};

/**
 * A class name given by the caller replaces the default for that key and is not added to it. Props
 * without a merge, such as labels, replace the default as a whole because they are spread last.
 */
export function Calendar({ className, classNames, formatters, components, ...props }: DayPickerProps) {
  return (
    <DayPicker
      showOutsideDays
      className={cn('w-full p-3 [--cell-size:2rem]', className)}
      classNames={{ ...calendarClasses, ...classNames }}
      // Names the day "28" and not "28th", because voice control would otherwise not find the button.
      labels={{ labelDayButton: (day) => day.toLocaleDateString('en-US', { dateStyle: 'full' }) }}
      formatters={{
        // Undefined means the locale of the system, so the month names follow the user's language.
        formatMonthDropdown: (month) => month.toLocaleString(undefined, { month: 'short' }),
        ...formatters,
      }}
      components={{ Chevron, DayButton: CalendarDayButton, ...components }}
      {...props}
    />
  );
}

/**
 * The day is taken out so that it does not reach the DOM button as an attribute.
 */
export function CalendarDayButton({ day: _day, modifiers, className, ...props }: DayButtonProps) {
  const ref = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    // The library marks the focused day with a modifier, and a custom day button must move the
    // real focus itself. Without this, the arrow keys would change the marked day while the
    // keyboard focus stayed behind.
    if (modifiers.focused) ref.current?.focus();
  }, [modifiers.focused]);
  return (
    <button
      ref={ref}
      type="button"
      className={cn(
        'focus-ring h-(--cell-size) w-full min-w-(--cell-size) cursor-pointer rounded-md text-sm transition-colors hover:bg-foreground/5',
        modifiers.selected && 'bg-background font-medium shadow-minimal',
        className,
      )}
      {...props}
    />
  );
}

function Chevron({ orientation }: ChevronProps) {
  if (orientation === 'left') return <ChevronLeft className="size-4" />;
  if (orientation === 'right') return <ChevronRight className="size-4" />;
  // Any other orientation gets the small arrow beside a dropdown label.
  return <ChevronDown className="size-3.5 text-foreground/40" />;
}
