/*
 * Checks how a session becomes the text of its file and how that text is read back. `store` uses
 * the real formatter and lets a test alter its text, so the readers meet files that were moved,
 * damaged, merged by git or copied by a sync tool. Headers are also read on their own, by a quick
 * reader with a fixed buffer and by slower ones for when it returns null.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { StoredSession } from '@zorva-agent/core';
import { afterAll, expect, test } from 'vitest';
import { getSessionFilePath, getSessionPath } from './folders.ts';
import {
  assertReadWhole,
  findSessionHeader,
  formatSessionFile,
  isFileIncomplete,
  loadSession,
  readLongSessionHeader,
  readSessionHeader,
  readSessionJsonl,
} from './session-file.ts';

const root = mkdtempSync(join(tmpdir(), 'session-file-'));
afterAll(() => rmSync(root, { recursive: true }));

const id = '261221-brave-otter';

/** Writes the session's file and returns its path. `change` can modify the text before it is written. */
function store(session: StoredSession, change = (text: string) => text): string {
  const file = getSessionFilePath(session.workspaceRootPath, session.id);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, change(formatSessionFile(session, dirname(file)).toString()));
  return file;
}

const sessionIn = (workspaceRootPath: string, fields: Partial<StoredSession> = {}): StoredSession => ({
  id,
  workspaceRootPath,
  createdAt: 1,
  messages: [],
  ...fields,
});

test('The file has the format that the session search expects, and its paths stay right after a move', () => {
  // The home folder is there to be shortened to `~`. The quotes are escaped in JSON, and `$&`
  // would insert the matched text if a path were passed to `replaceAll` as a plain replacement
  // string.
  const workspace = join(homedir(), 'My "best" $& work');
  const plan = (from: string) => join(getSessionPath(from, id), 'plans', '計画.md');
  const session = sessionIn(workspace, {
    workingDirectory: '',
    messages: [
      { id: 'm1', type: 'user', content: `Read\n${plan(workspace)}` },
      { id: 'm2', type: 'assistant', content: 'Reading', isIntermediate: true },
      { id: 'm3', type: 'plan', content: '', planPath: plan(workspace) },
    ],
  });
  const file = store(session);
  const lines = readFileSync(file, 'utf8').split('\n');
  // The intermediate message m2 gets no line, but the header still counts it: 3 messages, 2 lines.
  // The last entry is empty because the file ends with a line feed.
  expect(lines).toEqual([
    expect.stringMatching(
      /^\{"id":"261221-brave-otter","workspaceRootPath":"~\/My [^]*","createdAt":1,"lastUsedAt":\d+,"messageCount":3,"lastMessageRole":"plan",/,
    ),
    '{"id":"m1","type":"user","content":"Read\\n{{SESSION_PATH}}/plans/計画.md"}',
    '{"id":"m3","type":"plan","content":"","planPath":"{{SESSION_PATH}}/plans/計画.md"}',
    '',
  ]);

  const moved = join(root, 'moved "here" $&');
  cpSync(workspace, moved, { recursive: true });
  expect(loadSession(moved, id)).toEqual({
    ...session,
    workspaceRootPath: moved,
    workingDirectory: undefined,
    lastUsedAt: expect.any(Number),
    messages: [
      { id: 'm1', type: 'user', content: `Read\n${plan(moved)}` },
      { id: 'm3', type: 'plan', content: '', planPath: plan(moved) },
    ],
  });
});

test('A damaged field or message does not affect the others', () => {
  const messages = ['one', 'two', 'three'].map((content) => ({ id: content, type: 'user' as const, content }));
  // Adds a byte order mark, two fields with wrong values and a `null` record, then cuts the last
  // message off in its middle. So "one" and "two" remain readable.
  const file = store(sessionIn(join(root, 'damaged'), { messages, isFlagged: true }), (text) =>
    `\uFEFF${text}`
      .replace('"isFlagged":true', '"isFlagged":true,"labels":"urgent","thinkingLevel":"?"')
      .replace('{"id":"two"', 'null\r\n{"id":"two"')
      .slice(0, -10),
  );
  expect(readSessionJsonl(file)).toMatchObject({ isFlagged: true, messages: messages.slice(0, 2) });
  expect(readSessionHeader(file)).toMatchObject({ isFlagged: true, labels: undefined, thinkingLevel: undefined });
  for (const text of ['', '\n', '{"id":', '[]', 'null']) {
    writeFileSync(file, text);
    expect([readSessionJsonl(file), readSessionHeader(file), readLongSessionHeader(file)]).toEqual([null, null, null]);
  }
});

test('Reads the messages of both sides of a git conflict, and those that only a copy of a sync tool has', () => {
  const workspace = join(root, 'conflict');
  const message = (messageId: string) => ({ id: messageId, type: 'user' as const, content: messageId, timestamp: 1 });
  const [first, ours, theirs, last, copied] = ['first', 'ours', 'theirs', 'last', 'copied'].map(message);
  if (!first || !ours || !theirs || !last || !copied) throw new Error('A message is missing');
  const partial = { ...message('partial'), isPartial: true };
  const file = store(sessionIn(workspace, { messages: [first, copied, partial] }));
  // Turns the first file into the sync tool's copy. Only "copied" is added from it: "first" is
  // also in the main file, and partial messages are left out.
  renameSync(file, join(dirname(file), 'session (conflicted copy 2026-12-28).jsonl'));
  const json = (...records: unknown[]) => records.map((record) => JSON.stringify(record)).join('\n');
  const header = { id, createdAt: 1, lastUsedAt: 5 };
  const conflict = (one: string, base: string, other: string) =>
    `<<<<<<< HEAD\n${one}\n||||||| base\n${base}\n=======\n${other}\n>>>>>>> topic\n`;
  // Each side changed another field. Both changes are kept, and ours would win if they had set the
  // same field.
  const headers = conflict(json({ ...header, name: 'Ours' }), json(header), json({ ...header, isFlagged: true }));
  writeFileSync(file, `${headers}${json(first)}\n${conflict(json(ours), '', json(theirs))}${json(last)}\n`);

  const session = loadSession(workspace, id);
  expect(session).toMatchObject({ name: 'Ours', isFlagged: true });
  expect(session?.messages.map(({ content }) => content)).toEqual(['first', 'ours', 'theirs', 'last', 'copied']);
  expect(session && isFileIncomplete(session)).toBe(true);
  // Both sides of a conflict can be read, so the file counts as incomplete but not as damaged.
  expect(() => assertReadWhole(file)).not.toThrow();
  // Reads this file alone, so the count is 4, without "copied".
  expect(findSessionHeader(file)).toMatchObject({ id, name: 'Ours', messageCount: 4, lastUsedAt: 5 });
});

test.each([8192, 8193, 100_000])('A header of %i bytes is found', (length) => {
  const session = sessionIn(join(root, `header-${length}`), {
    name: '',
    messages: [{ id: 'm', type: 'user', content: 'x' }],
  });
  // Measured with an empty name, so that one `n` per missing byte gives the exact length.
  const headerLength = formatSessionFile(session, '').indexOf('\n');
  const file = store({ ...session, name: 'n'.repeat(length - headerLength) });
  expect(readFileSync(file).indexOf('\n')).toBe(length);
  // The buffer holds 8192 bytes. A header of that size fills it and is still whole, though its
  // line feed is outside. With 8193 the last byte is missing, the JSON does not parse and the
  // result is null.
  expect(readSessionHeader(file)?.id).toBe(length > 8192 ? undefined : id);
  expect(readLongSessionHeader(file)?.id).toBe(id);
});
