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
  const indexes = new Map(others.map(({ id }, index) => [id, index]));
  // A common message can have another place in `others`, for example an answer during which the user has sent the next
  // question. No run is placed after such a message, because it would move the run too.
  const anchors = new Set(findLongestRise(messages.flatMap(({ id }) => indexes.get(id) ?? [])));
  /** The messages that only `others` contains. The key is the index of the anchor before them. */
  const runs = new Map<number, Message[]>();
  let run: Message[] = [];
  runs.set(-1, run);
  for (const [index, message] of others.entries()) {
    if (anchors.has(index)) runs.set(index, (run = []));
    else if (!ids.has(message.id)) run.push(message);
  }
  const joined: Message[] = [];
  const placeRun = () => {
    for (const message of run) joined.push(message);
    run = [];
  };
  run = runs.get(-1) ?? [];
  let isAfterAnchor = true;
  for (const message of messages) {
    const index = indexes.get(message.id) ?? -1;
    const isAnchor = anchors.has(index);
    if (isAnchor || (isAfterAnchor && timeOf(run[0]) < timeOf(message))) placeRun();
    joined.push(message);
    if (isAnchor) run = runs.get(index) ?? [];
    isAfterAnchor = isAnchor;
  }
  placeRun();
  return joined;
}

/** Leaves out as few numbers as possible, so that each of the others is larger than the one before it. */
function findLongestRise(numbers: readonly number[]): number[] {
  /** The smallest last number of all rises that have the same length. The index is the length, minus one. */
  const ends: number[] = [];
  const before = new Map<number, number | undefined>();
  for (const number of numbers) {
    const length = ends.findLastIndex((end) => end < number) + 1;
    before.set(number, ends[length - 1]);
    ends[length] = number;
  }
  const rise: number[] = [];
  for (let number = ends.at(-1); number !== undefined; number = before.get(number)) rise.push(number);
  return rise.toReversed();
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
