/*
 * Runs the session search on real session files in the home folder and checks what it finds, in
 * which order and with which snippets. The files are stored once before all tests, and one test
 * adds another session, so the later tests see that one too.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { StoredMessage } from '@zorva-agent/core';
import { saveSession } from '@zorva-agent/shared/sessions';
import { beforeAll, expect, test } from 'vitest';
import { searchSessions } from './session-search.ts';

const workspaceRootPath = homedir();
const folder = join(workspaceRootPath, 'sessions');
const search = (query: string, maxSessions?: number) => searchSessions(query, folder, { timeout: 50_000, maxSessions });

/**
 * The given fields replace the defaults. The heading and the time 12345 are words that a later
 * test must not find.
 */
const store = (id: string, ...messages: Partial<StoredMessage>[]) =>
  saveSession({
    id,
    workspaceRootPath,
    createdAt: 1,
    name: 'Heading',
    messages: messages.map((fields, at) => ({ id: `m${at}`, type: 'user', content: '', timestamp: 12345, ...fields })),
  });

beforeAll(async () => {
  // Makes the home folder a repository that ignores all files. The search must find the sessions anyway.
  mkdirSync(join(homedir(), '.git'));
  writeFileSync(join(homedir(), '.gitignore'), '*');
  const file = {
    id: 'a',
    type: 'pdf',
    name: '見積書.pdf',
    mimeType: '',
    size: 1,
    storedPath: '',
    wasResized: false,
  } as const;
  await store(
    'one',
    { content: 'Say "Hello" in C:\\new (c++)\nand --go' },
    { content: 'Look', attachments: [file] },
    { type: 'tool', content: 'toolword' },
    { type: 'assistant', content: `${'😀'.repeat(100)}needle${'あ'.repeat(200_000)}` },
  );
  // More messages than the ten matches that the search program reports for one session.
  await store('many', ...Array.from({ length: 25 }, () => ({ content: 'needle' })));
});

// These texts contain characters with a meaning in JSON, in a pattern or on a command line. The
// first also differs from the stored text in its capital letter.
test.each(['"hello"', 'C:\\new', '(c++)', '--go', ')\nand'])('%j is found as it is typed', async (query) => {
  const snippet = 'Say "Hello" in C:\\new (c++) and --go';
  expect(await search(query)).toEqual([
    { sessionId: 'one', matchCount: 1, matches: [{ sessionId: 'one', lineNumber: 2, snippet, matchText: query }] },
  ]);
});

// The words occur only in field names, a time, a tool's message or the heading. "nand" would match
// the stored `\nand` if an escape could be split, and "s.y" would match "Say" if the dot were not
// escaped. A lone space finds nothing either.
test.each(['time', 'content', '12345', 'toolword', 'Heading', 'nand', 's.y', ' '])(
  '%j is in no message',
  async (query) => {
    expect(await search(query)).toEqual([]);
  },
);

test('a message is found whatever the order and spacing of its fields', async () => {
  // The heading in the first line and the tool's message also contain "mine", but they must not
  // count.
  const lines = [
    '{"id": "by-hand", "createdAt": 1, "name": "mine"}',
    '{"content":"Mine first","timestamp":1,"type":"user","id":"m1"}',
    '{ "type" : "assistant", "id" : "m2", "content" : "And mine" }',
    '{"content":"mine","type":"tool","id":"m3"}',
  ];
  mkdirSync(join(folder, 'by-hand'));
  writeFileSync(join(folder, 'by-hand', 'session.jsonl'), lines.join('\n'));
  const matches = [{ snippet: 'Mine first' }, { snippet: 'And mine' }];
  expect(await search('mine')).toMatchObject([{ sessionId: 'by-hand', matches }]);
});

test("an attached file's name finds its message", async () => {
  // The match lies in the name of the file, yet the snippet shows the text of the message.
  expect(await search('見積')).toMatchObject([{ matches: [{ snippet: 'Look' }] }]);
});

test('the session with the most matches comes first, and snippets contain whole characters', async () => {
  const [many, one] = await search('needle');
  expect(many).toMatchObject({ sessionId: 'many', matchCount: 10, matches: { length: 3 } });
  // An emoji takes two UTF-16 units, so 37 of them take 74. A cut at 75 units would split one in
  // half.
  expect(one?.matches[0]?.snippet).toBe(`...${'😀'.repeat(37)}needle${'あ'.repeat(69)}...`);
  // With a limit of one session, the other is still listed, but without matches.
  expect((await search('needle', 1)).filter(({ matches }) => matches.length === 0)).toHaveLength(1);
});

test('a search that is stopped by the next one still returns a result', async () => {
  const [first, second] = await Promise.all([search('need'), search('needle')]);
  // The first search may be incomplete, so only its type is checked. The second must find both
  // sessions.
  expect([Array.isArray(first), second.length]).toEqual([true, 2]);
});
