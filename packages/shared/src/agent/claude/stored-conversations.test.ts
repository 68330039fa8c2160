/*
 * Checks which of several files with the same conversation id is found when their times contradict
 * their contents.
 */
import { randomUUID } from 'node:crypto';
import { mkdtempSync, utimesSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { writeFile } from '../../utils/test-folders.ts';
import { findStoredConversation } from './stored-conversations.ts';

afterEach(() => vi.unstubAllEnvs());

test('the file with the newest messages continues the conversation, even if an older one has a later time', () => {
  const home = mkdtempSync(join(homedir(), 'runtime-'));
  vi.stubEnv('CLAUDE_CONFIG_DIR', home);
  const id = randomUUID();
  const message = (uuid: string) => JSON.stringify({ type: 'assistant', uuid, isSidechain: false });
  const write = (folder: string, uuids: string[], time: number) => {
    const file = join(home, 'projects', folder, `${id}.jsonl`);
    // The last line is cut off and the one before is no message, so the search for the last
    // message must step back over both.
    const lines = [...uuids.map(message), '{"type":"last-prompt"}', '{"type":"assi'];
    writeFile(file, lines.join('\n'));
    utimesSync(file, time, time);
    return file;
  };
  // The "projects" folder does not exist yet, which must count as no conversation and not as an
  // error.
  expect(findStoredConversation(id)).toBeUndefined();
  const first = write('a', ['one'], 3000);
  expect(findStoredConversation(id)).toBe(first);
  // Times fall from 3000 to 1000 while the messages grow. Only "c" contains the last ids of all
  // three files.
  write('b', ['one', 'two'], 2000);
  const newest = write('c', ['one', 'two', 'three'], 1000);
  expect(findStoredConversation(id)).toBe(newest);
});
