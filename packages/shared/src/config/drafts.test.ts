import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { CONFIG_DIR } from '../directories/index.ts';
import { deleteSessionDraft, getAllSessionDrafts, getSessionDraft, setSessionDraft } from './drafts.ts';

test('drafts are kept until they are emptied, and unknown content of the file is kept too', () => {
  expect(getSessionDraft('a')).toBeNull();
  mkdirSync(CONFIG_DIR, { recursive: true });
  writeFileSync(join(CONFIG_DIR, 'drafts.json'), '{"drafts": {"a": "first", "b": 5}, "note": "by hand"}');
  expect(getAllSessionDrafts()).toEqual({ a: 'first' });
  setSessionDraft('c', 'third\n');
  setSessionDraft('d', 'fourth');
  setSessionDraft('a', '');
  deleteSessionDraft('d');
  deleteSessionDraft('never there');
  expect([getSessionDraft('a'), getSessionDraft('c')]).toEqual([null, 'third\n']);
  expect(JSON.parse(readFileSync(join(CONFIG_DIR, 'drafts.json'), 'utf8'))).toEqual({
    drafts: { c: 'third\n' },
    note: 'by hand',
    updatedAt: expect.any(Number),
  });
});
