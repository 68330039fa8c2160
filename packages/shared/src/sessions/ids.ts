import { randomInt } from 'node:crypto';
import { basename } from 'node:path';
import { listFolders } from '../utils/index.ts';
import { getWorkspaceSessionsPath } from '../workspaces/index.ts';
import { ADJECTIVES, NOUNS } from './words.ts';

// A session's id is the name of its folder: the date of its creation and two words, such as 261221-brave-harbor.

export const SESSION_ID_PATTERN = /^[A-Za-z0-9_-]+$/;

/** The highest number that is appended to an id if its words are already in use, as in 261221-brave-harbor-99. */
const MAX_NUMBER = 99;
/** How many pairs of words are tried before the id gets random digits. */
const MAX_SLUGS = 100;

export function generateSessionId(workspaceRoot: string): string {
  return generateUniqueSessionId(getExistingSessionIds(workspaceRoot));
}

export function generateUniqueSessionId(existingIds: Iterable<string>, date = new Date()): string {
  const taken = existingIds instanceof Set ? existingIds : new Set(existingIds);
  const prefix = generateDatePrefix(date);
  for (let slugs = 0; slugs < MAX_SLUGS; slugs++) {
    const base = `${prefix}-${generateHumanSlug()}`;
    if (!taken.has(base)) return base;
    for (let number = 2; number <= MAX_NUMBER; number++) {
      if (!taken.has(`${base}-${number}`)) return `${base}-${number}`;
    }
  }
  return `${prefix}-${generateHumanSlug()}-${randomInt(2 ** 32)
    .toString(16)
    .slice(0, 4)}`;
}

/** Returns the local date as YYMMDD, such as 261221. */
export function generateDatePrefix(date = new Date()): string {
  return [date.getFullYear() % 100, date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, '0'))
    .join('');
}

export function generateHumanSlug(): string {
  return `${draw(ADJECTIVES)}-${draw(NOUNS)}`;
}

export function getExistingSessionIds(workspaceRoot: string): Set<string> {
  return new Set(listFolders(getWorkspaceSessionsPath(workspaceRoot)));
}

/** Throws if the value cannot be the name of a session's folder. */
export function validateSessionId(id: unknown): asserts id is string {
  if (typeof id !== 'string' || id === '') throw new Error('Security Error: Session ID is required');
  if (basename(id) !== id) throw new Error('Security Error: Invalid session ID - path traversal detected');
  if (!SESSION_ID_PATTERN.test(id)) throw new Error('Security Error: Invalid session ID format');
}

/** Returns only the last part if the id is a path, such as "x" for "../x". */
export function sanitizeSessionId(id: unknown): string {
  return typeof id === 'string' ? basename(id) : '';
}

function draw(words: readonly string[]): string {
  return words[randomInt(words.length)] ?? '';
}
