import type { LabelValueType } from '@zorva-agent/core';

// Reads and writes a session's label entries. An entry is the label's id, followed by "::" and a value if it has one.

export const VALUE_SEPARATOR = '::';

export interface ParsedLabelEntry {
  id: string;
  rawValue?: string;
  /** A number or a date if the value looks like one, whatever the label's value type is. */
  value?: string | number | Date;
}

export function extractLabelId(entry: string): string {
  return parts(entry).id;
}

export function parseLabelEntry(entry: string): ParsedLabelEntry {
  const { id, rawValue } = parts(entry);
  return rawValue === undefined ? { id } : { id, rawValue, value: readValue(rawValue) };
}

/**
 * Returns the entry in its stored form. A date is written in UTC, such as "due::2025-03-01T14:30", or "due::2025-03-01"
 * if the time is midnight.
 */
export function formatLabelEntry(labelId: string, value?: string | number | Date): string {
  if (value === undefined) return labelId;
  const text = value instanceof Date ? value.toISOString().slice(0, 16).replace('T00:00', '') : value;
  return `${labelId}${VALUE_SEPARATOR}${text}`;
}

/** Returns the value as it is shown. Dates are formatted; all other values stay as the user typed them. */
export function formatDisplayValue(rawValue: string, valueType?: LabelValueType): string {
  const date = valueType === 'date' ? readDate(rawValue) : undefined;
  if (!date) return rawValue;
  return date.toLocaleDateString('en-US', {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    // Uses UTC for a date without a time, because the local time zone could turn it into the day before.
    timeZone: rawValue.includes('T') ? undefined : 'UTC',
  });
}

function parts(entry: string): { id: string; rawValue?: string } {
  const end = entry.indexOf(VALUE_SEPARATOR);
  return end < 0 ? { id: entry } : { id: entry.slice(0, end), rawValue: entry.slice(end + VALUE_SEPARATOR.length) };
}

function readValue(text: string): string | number | Date {
  if (/^-?\d+(\.\d+)?$/.test(text)) return Number(text);
  const isWholeDate = text.length >= 'yyyy-mm-dd'.length;
  return (isWholeDate && readDate(text)) || text;
}

/** Accepts a year, a month, a day, or a day with hour and minute. The time is in UTC. */
function readDate(text: string): Date | undefined {
  if (!/^\d{4}(-\d\d(-\d\d(T\d\d:\d\d)?)?)?$/.test(text)) return undefined;
  const date = new Date(text.includes('T') ? `${text}:00Z` : text);
  // Rejects dates such as February 30, which JavaScript would turn into a day in March.
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text) ? date : undefined;
}
