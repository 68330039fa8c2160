import { readdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { SESSION_FILE } from './folders.ts';

// A conversation can have several versions: one in memory and one in the file, the two sides of a git conflict, or the
// copies that a sync tool has made of the file. Messages are never deleted from a conversation. So a message that only
// one version contains is missing from the others.

interface Entry {
  id: string;
  timestamp?: number;
}

/**
 * Adds the messages that only `others` contains. Each run of them is placed after the message that it follows in
 * `others`. If `messages` has own messages at that place too, the earlier run comes first.
 */
export function joinMessages<Message extends Entry>(
  messages: readonly Message[],
  others: readonly Message[],
): Message[] {
  const ids = new Set(messages.map(({ id }) => id));
  const otherIds = new Set(others.map(({ id }) => id));
  /** The messages that only `others` contains. The key is the id of the common message before them. */
  const runs = new Map<string, Message[]>([['', []]]);
  let run = runs.get('') ?? [];
  for (const message of others) {
    if (ids.has(message.id)) runs.set(message.id, (run = []));
    else run.push(message);
  }
  const joined: Message[] = [];
  const placeRun = () => {
    for (const message of run) joined.push(message);
    run = [];
  };
  run = runs.get('') ?? [];
  let isAfterCommon = true;
  for (const message of messages) {
    const isCommon = otherIds.has(message.id);
    if (isCommon || (isAfterCommon && timeOf(run[0]) < timeOf(message))) placeRun();
    joined.push(message);
    if (isCommon) run = runs.get(message.id) ?? [];
    isAfterCommon = isCommon;
  }
  placeRun();
  return joined;
}

/**
 * Changes the times that are earlier than that of the message before, because windows sort messages by time. Such times
 * come from a computer with another clock, or from a clock that was set back.
 */
export function alignTimes(messages: readonly Entry[]): void {
  let last = 0;
  for (const message of messages) {
    if (message.timestamp === undefined) continue;
    if (message.timestamp < last) message.timestamp = last + 1;
    last = message.timestamp;
  }
}

/** Returns the lines of both sides if git has marked conflicts in the file. Otherwise returns the lines as they are. */
export function splitConflict(lines: string[]): string[][] {
  if (!lines.some((line) => line.startsWith('<<<<<<< '))) return [lines];
  const sides: [string[], string[]] = [[], []];
  let current: string[][] = sides;
  for (const line of lines) {
    if (line.startsWith('<<<<<<< ')) current = [sides[0]];
    else if (line.startsWith('||||||| ')) current = []; // the version before both sides
    else if (/^=======\r?$/.test(line)) current = [sides[1]];
    else if (line.startsWith('>>>>>>> ')) current = sides;
    else for (const side of current) side.push(line);
  }
  return sides;
}

/**
 * Returns the copies of a session file that sync tools have made beside it, such as "session (conflicted copy).jsonl".
 * They do this when two computers have changed the file at the same time.
 */
export function listConflictCopies(file: string): string[] {
  const folder = dirname(file);
  return readdirSync(folder)
    .filter((name) => name !== SESSION_FILE && /^session.*\.jsonl$/.test(name))
    .map((name) => join(folder, name));
}

function timeOf({ timestamp = Infinity }: Partial<Entry> = {}): number {
  return timestamp;
}
