/*
 * Edits a date label as free text, with a calendar as the second way in. Both ways go through
 * `type`, which keeps the text for display and reports the matching stored form, and the popover
 * around this editor saves it on commit. The text is parsed again on each render, so the preview
 * line and the calendar follow the typing.
 */
import { format, isValid, parse } from 'date-fns';
import { CalendarDays } from 'lucide-react';
import { useState } from 'react';
import { Calendar } from '@/components/ui/calendar.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '@/components/ui/popover.tsx';
import { LabelValueField, type ValueEditorProps } from './label-value-field.tsx';
import { readDay } from './read-day.ts';

const STORED = 'yyyy-MM-dd';
/**
 * A picked day is written in this format and then read back by `readDay`, so the format must stay
 * one that `readDay` understands.
 */
const WRITTEN = 'MMMM d, yyyy';

/** Lets the user type a date in words or choose it from a calendar. */
export function LabelDateEditor({ label, value = '', onEdit, onCommit, onDone }: ValueEditorProps) {
  // Null means that nothing has been typed yet. An empty string is different: it keeps a cleared
  // field empty instead of bringing the stored day back.
  const [typed, setTyped] = useState<string | null>(null);
  const [isCalendarOpen, setCalendarOpen] = useState(false);
  const storedDay = readStoredDay(value);
  // A stored "2026-02-01" appears as "February 1, 2026". A value that is not in the stored format
  // appears unchanged.
  const draft = typed ?? (storedDay ? format(storedDay, WRITTEN) : value);
  const parsedDay = readDay(draft);
  // While the text is unreadable, the calendar stays at the stored day. This day also extends the
  // calendar's range: in 2026, a day in 2040 moves the last month to December 2050.
  const shownDay = parsedDay ?? storedDay;

  const type = (text: string) => {
    setTyped(text);
    onEdit(toStoredValue(text));
  };
  const pick = (day: Date) => {
    type(format(day, WRITTEN));
    // Must come after `type`, because a commit saves the value that was reported last.
    onCommit();
    setCalendarOpen(false);
  };

  return (
    <>
      <div className="flex items-center">
        <LabelValueField
          aria-label={label.name}
          placeholder="tomorrow, next friday..."
          value={draft}
          onChange={(event) => type(event.target.value)}
          onBlur={onCommit}
          keys={{
            ArrowDown: () => setCalendarOpen(true),
            // Enter does nothing while the text is unreadable. An empty text passes, because it
            // clears the value.
            Enter: () => toStoredValue(draft) !== null && onDone(),
          }}
        />
        <Popover open={isCalendarOpen} onOpenChange={setCalendarOpen}>
          <PopoverTrigger
            aria-label="Select date"
            className="focus-ring flex size-7 shrink-0 items-center justify-center rounded-[6px] text-muted-foreground outline-none hover:bg-foreground/5"
          >
            <CalendarDays className="size-3.5" />
          </PopoverTrigger>
          <PopoverContent
            aria-label="Select date"
            side="top"
            align="end"
            sideOffset={8}
            className="w-auto min-w-[220px] p-0"
          >
            <Calendar
              mode="single"
              required
              autoFocus
              captionLayout="dropdown"
              endMonth={new Date(Math.max(new Date().getFullYear(), shownDay?.getFullYear() ?? 0) + 10, 11)}
              selected={shownDay}
              defaultMonth={shownDay}
              onSelect={pick}
            />
          </PopoverContent>
        </Popover>
      </div>
      {parsedDay && <p className="px-2 pb-1 text-xs text-muted-foreground">{format(parsedDay, 'EEE, MMM d, yyyy')}</p>}
    </>
  );
}

/**
 * Keeps two cases apart: blank text gives an empty string, which clears the value, and unreadable
 * text gives null, which the popover does not save.
 */
function toStoredValue(text: string): string | null {
  if (!text.trim()) return '';
  const day = readDay(text);
  return day ? format(day, STORED) : null;
}

function readStoredDay(value: string): Date | undefined {
  const day = parse(value, STORED, new Date());
  return isValid(day) ? day : undefined;
}
