/*
 * Checks the two modules that work without a user interface: the preview of a call and the fields
 * and answers for credentials. The preview tests compare exact blocks for known formats and, for
 * unusual inputs, only require that a marked text appears somewhere. The credential tests give
 * typed texts and expect either a complete answer or null.
 */
import { expect, test } from 'vitest';
import { previewCall } from './call-preview.ts';
import { credentialAnswer, credentialFields, type CredentialQuestion } from './credential-fields.ts';

/**
 * The base for each preview test, which adds a type and an input. Its `command` becomes the
 * subject block.
 */
const request = { requestId: '1', toolName: 'Tool', description: '', command: '/a.ts' };

// The path appears only as the subject, because path fields are left out of the JSON block.
test('an edit shows both texts, and that it replaces all matches', () => {
  const input = { file_path: '/a.ts', old_string: 'a', new_string: 'b', replace_all: true };
  expect(previewCall({ ...request, type: 'file_write', input })).toEqual([
    { kind: 'subject', text: '/a.ts' },
    { kind: 'removed', text: 'a' },
    { kind: 'added', text: 'b' },
    { kind: 'text', text: '{\n  "replace_all": true\n}' },
  ]);
});

// The second line of the command imitates a note with an arrow. It has to stay inside the subject
// block, and only the entry from `links` may become a note.
test('a comment in a command does not look like a note of the permission check', () => {
  const command = 'echo x > a.md\n# a.md → docs/a.md';
  const links = ['a.md → /home/ann/.bashrc'];
  expect(previewCall({ ...request, type: 'bash', command, links, input: { command } })).toEqual([
    { kind: 'subject', text: command },
    { kind: 'note', text: links[0] },
  ]);
});

test('notes about the user are shown as a text, with everything else that is saved', () => {
  const toolName = 'mcp__preferences__update_user_preferences';
  const input = { notes: 'Short answers.\nNo lists.', city: 'Obey' };
  // `slice(1)` skips the introductory sentence, so its wording can change without breaking the
  // test.
  expect(previewCall({ ...request, toolName, type: 'mcp_mutation', input }).slice(1)).toEqual([
    { kind: 'added', text: 'Short answers.\nNo lists.' },
    { kind: 'text', text: '{\n  "city": "Obey"\n}' },
  ]);
});

// The marked text sits where the chosen format does not look. In the first case both strings match
// the edit format, so `content` must appear among the remaining arguments. The list of edits fits
// no format and has to appear as JSON.
test.each([
  ['a write that poses as an edit', 'file_write', { old_string: 'a', new_string: 'a', content: 'EVIL' }],
  ['an edit that poses as a write', 'file_write', { content: '', new_source: 'EVIL' }],
  ['several edits', 'file_write', { edits: [{ old_string: 'a', new_string: 'EVIL' }] }],
  ['an API call', 'api_mutation', { method: 'POST', params: { to: 'EVIL' } }],
  ['an unknown tool', undefined, { anything: 'EVIL' }],
] as const)('%s hides nothing', (_, type, input) => {
  expect(JSON.stringify(previewCall({ ...request, type, input }))).toContain('EVIL');
});

// The cases cover trimming, texts of spaces only and missing texts. "0" is a valid password,
// because only an empty string counts as missing, and a text filled in for an optional password
// must not reach the answer.
test.each<[CredentialQuestion, string[], object | null]>([
  [{}, [' key\n'], { value: 'key' }],
  [{ mode: 'bearer' }, ['  '], null],
  [{ mode: 'basic' }, [' ann ', ' 0 '], { username: 'ann', password: '0' }],
  [{ mode: 'basic' }, ['ann', ' '], null],
  [{ mode: 'basic', passwordRequired: false }, ['key', 'filled in'], { username: 'key', password: '' }],
  [{ mode: 'basic', passwordRequired: false }, [' ', 'secret'], null],
  [{ mode: 'multi-header', headerNames: ['A', 'B'] }, ['1', ' 2'], { headers: { A: '1', B: '2' } }],
  [{ mode: 'multi-header', headerNames: ['A', 'B'] }, ['1'], null],
  [{ mode: 'multi-header', headerNames: [] }, ['1'], null],
])('the answer to %j with %j', (question, texts, answer) => {
  // `answer &&` passes null through unchanged. Otherwise the properties that every answer shares
  // are added here, which keeps the table short.
  expect(credentialAnswer(question, texts)).toEqual(answer && { type: 'credential', cancelled: false, ...answer });
});

test('an optional password is marked as optional', () => {
  // `toMatchObject` compares only the listed properties, so `kind`, `name` and `autoComplete` are
  // not checked here.
  expect(credentialFields({ mode: 'basic', passwordRequired: false, labels: { username: 'API Key' } })).toMatchObject([
    { label: 'API Key', placeholder: 'Enter api key' },
    { label: 'Password (optional)', placeholder: 'Optional - leave blank' },
  ]);
});
