import { join } from 'node:path';
import type { UserPreferences } from '@zorva-agent/core';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import { readJsonFileSync, writeJsonFileSync } from '../utils/index.ts';
import { optional } from '../validation/index.ts';
import { ensureConfigDir } from './config-dir.ts';

const text = optional(z.string());

/** An invalid value counts as missing, because people edit the file by hand. */
const schema: z.ZodType<UserPreferences> = z.looseObject({
  name: text,
  timezone: text,
  location: optional(z.looseObject({ city: text, region: text, country: text })),
  language: text,
  notes: text,
  diffViewer: optional(
    z.looseObject({
      diffStyle: optional(z.enum(['unified', 'split'])),
      disableBackground: optional(z.boolean()),
    }),
  ),
  updatedAt: optional(z.number()),
});

export function getPreferencesPath(): string {
  return join(CONFIG_DIR, 'preferences.json');
}

/** Returns what the user has told about themselves. Empty if the file is missing or damaged. */
export function loadPreferences(): UserPreferences {
  return schema.parse(readFile());
}

export function savePreferences(preferences: UserPreferences): void {
  ensureConfigDir();
  writeJsonFileSync(getPreferencesPath(), { ...preferences, updatedAt: Date.now() }, { readOld: readRecord });
}

/**
 * Replaces the given fields. Of `location` and `diffViewer`, replaces only the given parts. A field that is given as
 * undefined is removed. Returns the saved preferences.
 */
export function updatePreferences(changes: UserPreferences): UserPreferences {
  const stored = readFile();
  const { location, diffViewer } = schema.parse(stored);
  const place = { ...location, ...changes.location };
  savePreferences({
    ...stored,
    ...changes,
    ...(changes.location && { location: Object.values(place).some((part) => part !== undefined) ? place : undefined }),
    ...(changes.diffViewer && { diffViewer: { ...diffViewer, ...changes.diffViewer } }),
  });
  return loadPreferences();
}

/** Returns the part of the system prompt that describes the user. Empty if no preference is set. */
export function formatPreferencesForPrompt(): string {
  const { name, timezone, location, language, notes } = loadPreferences();
  if (!name && !timezone && !location && !language && !notes) return '';
  const place = formatLocation(location);
  return [
    '## User Preferences - User has explicitly set these preferences, so adhere to them',
    '',
    ...(name ? [`- Name: ${name}`] : []),
    ...(timezone ? [`- Timezone: ${timezone}`] : []),
    ...(place ? [`- Location: ${place}`] : []),
    ...(language ? [`- Preferred language: ${language}`] : []),
    ...(notes ? ['', '### Notes about this user', notes] : []),
    '',
  ].join('\n');
}

/** Returns a Markdown summary of the preferences for the user. */
export function formatPreferencesDisplay(): string {
  const { name, timezone, location, language, notes, updatedAt } = loadPreferences();
  const place = formatLocation(location);
  const profile = [
    `- Name: ${name || '(not set)'}`,
    `- Timezone: ${timezone || '(not set)'}`,
    `- Location: ${place || '(not set)'}`,
    `- Language: ${language || '(not set)'}`,
    ...(notes ? ['', '**Notes**', notes] : []),
    ...(updatedAt ? ['', `_Last updated: ${new Date(updatedAt).toLocaleString()}_`] : []),
  ];
  return [
    '**Your Preferences**',
    '',
    'Your preferences help personalise your experience. The assistant uses these to provide more relevant responses (e.g., timezone for scheduling, language for communication).',
    '',
    ...(name || timezone || place || language || notes ? profile : ['**Status:** Nothing saved yet.']),
    '',
    '**How to update:** Just tell the assistant (e.g., "Call me Aki" or "I live in Osaka, so my timezone is Asia/Tokyo").',
    `**Config file:** \`${getPreferencesPath()}\``,
  ].join('\n');
}

function formatLocation({ city, region, country }: UserPreferences['location'] = {}): string {
  return [city, region, country].filter(Boolean).join(', ');
}

/** Returns the whole file with its unknown fields, so that saving keeps them. */
function readFile(): Record<string, unknown> {
  try {
    return readRecord(getPreferencesPath());
  } catch {
    return {};
  }
}

function readRecord(file: string): Record<string, unknown> {
  return z.record(z.string(), z.unknown()).parse(readJsonFileSync(file));
}
