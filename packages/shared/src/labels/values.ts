import type { LabelValueType } from '@zorva-agent/core';

// A session stores each of its labels as one text: the label's id, and behind a separator its value, if it has one.

export const VALUE_SEPARATOR = '::';

export interface ParsedLabelEntry {
  id: string;
  rawValue?: string;
  /** What the raw value reads as, whatever type the label asks for. */
  value?: string | number | Date;
}

export function extractLabelId(entry: string): string {
  return parts(entry).id;
}

export function parseLabelEntry(entry: string): ParsedLabelEntry {
  const { id, rawValue } = parts(entry);
  return rawValue === undefined ? { id } : { id, rawValue, value: readValue(rawValue) };
}

/** A time of day is kept to the minute, in UTC; midnight is left out. */
export function formatLabelEntry(labelId: string, value?: string | number | Date): string {
  if (value === undefined) return labelId;
  const text = value instanceof Date ? value.toISOString().slice(0, 16).replace('T00:00', '') : value;
  return `${labelId}${VALUE_SEPARATOR}${text}`;
}

/** The value as it is shown: a date is written out, everything else stays as it was typed. */
export function formatDisplayValue(rawValue: string, valueType?: LabelValueType): string {
  const date = valueType === 'date' ? readDate(rawValue) : undefined;
  if (!date) return rawValue;
  return date.toLocaleDateString('en-US', {
    year: 'numeric',
    month: 'short',
    day: 'numeric',
    // A day without a time is the same day everywhere.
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

/** A year, a month, a day or a minute, in UTC. */
function readDate(text: string): Date | undefined {
  if (!/^\d{4}(-\d\d(-\d\d(T\d\d:\d\d)?)?)?$/.test(text)) return undefined;
  const date = new Date(text.includes('T') ? `${text}:00Z` : text);
  // The 30th of February would become a day in March.
  return !Number.isNaN(date.getTime()) && date.toISOString().startsWith(text) ? date : undefined;
}
