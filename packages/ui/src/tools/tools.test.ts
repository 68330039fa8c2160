/*
 * Checks how tool calls are turned into labels, one-line summaries, changed-line counts and the
 * data that an overlay shows. Most tests are tables whose rows hold an input and the expected
 * result. The `call` helper builds the activities for those that need one. `toMatchObject`
 * compares only the listed properties, so a row names just what its case is about, while arrays
 * must match in length too.
 */
import { expect, test } from 'vitest';
import { activityOverlay, fileOverlay } from '../chat/overlay-state.ts';
import type { ActivityItem } from './activity.ts';
import { computeDiffStats } from './file-changes.ts';
import { formatToolInputSummary, getToolDisplayLabel } from './labels.ts';
import { extractOverlayData } from './overlay-data.ts';

/**
 * The id equals the tool name, so two calls of one tool in a test would share an id, and expected
 * ids such as `Edit-a` start with it. `more` is spread last and can replace any default, such as
 * the `completed` status.
 */
const call = (
  toolName: string,
  toolInput: Record<string, unknown> = {},
  more: Partial<ActivityItem> = {},
): ActivityItem => ({
  id: toolName,
  type: 'tool',
  status: 'completed',
  timestamp: 1,
  depth: 0,
  toolName,
  toolInput,
  ...more,
});
const meta = (displayName: string, category: 'native' | 'source') => ({ toolDisplayMeta: { displayName, category } });

// A source's name goes before the tool's own name, and without display data only `send_message`
// remains. For a native tool, `git Status` repeats the name `Git` in another case, so it becomes
// `Git: Status`, but `Run Tests` does not start with `Terminal` and stays whole. A skill loses its
// plugin prefix only if something stands before the colon. An empty tool name still gets a label.
test.each([
  [call('mcp__chat__send_message', {}, meta('Chat', 'source')), 'Chat: send_message'],
  [call('mcp__chat__send_message'), 'send_message'],
  [call('Bash', {}, { ...meta('Git', 'native'), displayName: 'git Status' }), 'Git: Status'],
  [call('Bash', {}, { ...meta('Terminal', 'native'), displayName: 'Run Tests' }), 'Run Tests'],
  [call('Skill', { skill: 'plugin:review' }), 'review'],
  [call('Skill', { skill: ':review' }), ':review'],
  [call(''), 'Processing'],
])('label %#', (activity, name) => expect(getToolDisplayLabel(activity).name).toBe(name));

// The `Find` row skips `description` and null, joins white space, writes objects as JSON and stops
// after two values, so `third` is missing. `Bash` shows its command even though `timeout` comes
// first. Paths are shortened against the session folder `/w/sessions/s1` and also against `/w`,
// but `/w2/a.md` stays whole because it merely begins with the same letters. The last three rows
// expect an empty summary.
test.each([
  ['Find', { description: 'Why', command: ' ls\n  -l', none: null, options: { a: 1 }, third: 3 }, 'ls -l {"a":1}'],
  ['Bash', { timeout: 5, command: ' rm\n  -rf build', cwd: '/home/ann' }, 'rm -rf build'],
  ['Edit', { old_string: 'a', file_path: '/w/sessions/s1/plans/a.md' }, 'plans/a.md'],
  ['Write', { changes: [{ path: '/w/skills/a.md' }] }, 'skills/a.md'],
  ['Write', { file_path: '/w2/a.md' }, '/w2/a.md'],
  ['Read', { file_path: './notes.txt', _command: 'cat ./notes.txt' }, './notes.txt'],
  ['Edit', { changes: [{ path: '/w/a.ts' }, { path: './b.ts' }] }, 'a.ts, ./b.ts'],
  ['mcp__session__call_llm', { prompt: 'Long' }, ''],
  ['sql', { description: 'Plan the work', query: 'INSERT INTO todos' }, ''],
  ['TodoWrite', { todos: [{ content: 'Mend', status: 'pending' }] }, ''],
])('summary of %s', (name, input, summary) =>
  expect(formatToolInputSummary(input, name, '/w/sessions/s1')).toBe(summary),
);

/**
 * Adds up to 2 additions, one of them an empty line, and 1 deletion. The unchanged ` b` line
 * counts for neither.
 */
const changes: ActivityItem['fileResult'] = {
  kind: 'changes',
  files: [
    { kind: 'added', path: 'a', diff: '@@ -0,0 +1,2 @@\n+a\n+\n' },
    { kind: 'moved', path: 'c', formerPath: 'b', diff: '@@ -1,2 +1,1 @@\n b\n-c\n' },
  ],
};

/**
 * Gives 10,000 lines in which each second one is `}`. Texts made from two different words
 * therefore share 5,000 lines and differ in the other 5,000, which makes a long comparison with a
 * known answer.
 */
const numbered = (word: string) => Array.from({ length: 5000 }, (_, line) => `${word} ${line}\n}\n`).join('');

// From `a b c` to `c a x b`, the lines `a` and `b` are kept, so `c` is deleted and `c` and `x` are
// added: 2 and 1. In the patch, `--- a` and `+++ b` are headers, but `--- note` after the `@@`
// line is a deleted line, and text without a hunk counts nothing. A `fileResult` wins over the
// input's own diff. Unusable input gives undefined, not zeros.
test.each([
  [call('Write', { content: 'a\nb\nc' }), { additions: 3, deletions: 0 }],
  [call('Edit', { old_string: 'a\nb\nc\n', new_string: 'c\na\nx\nb\n' }), { additions: 2, deletions: 1 }],
  [call('Edit', { old_string: 'a', new_string: 'a\nb' }), { additions: 1, deletions: 0 }],
  [call('Edit', { old_string: 'a', new_string: 'a\n' }), { additions: 1, deletions: 0 }],
  [call('Edit', { old_string: numbered('old'), new_string: numbered('new') }), { additions: 5000, deletions: 5000 }],
  [
    call('Edit', { changes: [{ diff: '--- a\n+++ b\n@@ -1,2 +1 @@\n--- note\n-b\n+c' }, { diff: '+no hunk' }] }),
    { additions: 1, deletions: 2 },
  ],
  [call('Edit', { changes: [{ diff: 'a\n' }] }, { fileResult: changes }), { additions: 2, deletions: 1 }],
  [call('Edit', { old_string: 5 }), undefined],
])('changed lines %#', (activity, counts) => expect(computeDiffStats(activity)).toEqual(counts));

// Numbers leave the text only if they run on: 9, 10, 11 are removed with one tab each, so the
// second tab before `b` stays, while 1 and 7 are kept as text. If the result gives its own
// `startLine`, the text is not touched. An exit code is read from the output only when the call
// failed. The file count comes from `numFiles`, 40, and not from the single listed name.
test.each<[string, ActivityItem, object]>([
  [
    'line numbers go to the gutter',
    call('Read', {}, { content: '9\ta\n10\t\tb\n11' }),
    { content: 'a\n\tb\n', startLine: 9 },
  ],
  [
    'lines from the middle of a file',
    call('Read', { file_path: 'a' }, { content: '9\tx', fileResult: { kind: 'lines', startLine: 40 } }),
    { type: 'code', filePath: 'a', content: '9\tx', startLine: 40 },
  ],
  [
    'lines whose numbers are unknown',
    call('Read', { file_path: 'a', _command: 'tail a' }, { content: 'x' }),
    { type: 'terminal', command: 'tail a', output: 'x' },
  ],
  [
    'a picture without an extension',
    call('Read', { file_path: 'a' }, { content: '[image]', fileResult: { kind: 'picture' } }),
    { type: 'image', filePath: 'a' },
  ],
  ['a picture', call('Read', { file_path: 'a.png' }, { content: '[image]' }), { type: 'image', filePath: 'a.png' }],
  ['a PDF', call('Read', { file_path: 'a.pdf' }, { content: 'PDF file read: a.pdf' }), { type: 'pdf' }],
  ['a drawing that was read as text', call('Read', { file_path: 'a.svg' }, { content: '1\t<svg/>' }), { type: 'code' }],
  ['a picture that does not exist', call('Read', { file_path: 'a.png' }, { status: 'error' }), { type: 'code' }],
  [
    'numbers that are not line numbers stay in the text',
    call('Read', {}, { content: '1\tAnn\n7\tBob' }),
    { content: '1\tAnn\n7\tBob' },
  ],
  ['a failed command', call('Bash', {}, { status: 'error', content: 'Exit code 2\nno' }), { exitCode: 2 }],
  [
    'a successful command that prints an exit code',
    call('Bash', {}, { content: 'Exit code 2' }),
    { exitCode: undefined },
  ],
  [
    'a stopped command',
    call('Bash', {}, { content: '{"stdout":"a","stderr":"b","interrupted":true}' }),
    { output: 'a\nb', exitCode: 130 },
  ],
  [
    'found files',
    call('Glob', {}, { content: '{"filenames":["a"],"numFiles":40,"truncated":true}' }),
    { description: 'Find files matching "*" (40 files (truncated))' },
  ],
  [
    'a search',
    call('Grep', { pattern: 'x' }, { content: 'a.ts' }),
    { command: 'grep "x" . --files_with_matches', output: 'a.ts' },
  ],
  [
    'web results',
    call('WebSearch', {}, { content: 'Links: [{"title":"A](x)","url":"https://www.a.test/"}]' }),
    { content: '**Links:**\n- [a.test - A\\](x)](https://www.a.test/)' },
  ],
  ['JSON', call('mcp__a__b', {}, { content: ' [1] ' }), { type: 'json', data: [1] }],
  ['text that only looks like JSON', call('mcp__a__b', {}, { content: '[a]' }), { type: 'generic', content: '[a]' }],
])('%s', (_, activity, data) => expect(extractOverlayData(activity)).toMatchObject(data));

test("an edit opens together with its turn's changes, a written document by itself", () => {
  const notes = call('Write', { file_path: 'notes.MD', content: 'Hi' });
  // The second change has no path, so its id falls back to `Edit-unknown`.
  const patch = call('Edit', { changes: [{ path: 'a' }, {}] });
  expect(activityOverlay(notes, [notes, patch])).toMatchObject({ type: 'document', content: 'Hi' });
  expect(activityOverlay(patch, [notes, patch])).toMatchObject({
    focusedChangeId: 'Edit-a',
    changes: [{ id: 'Write' }, { id: 'Edit-a' }, { id: 'Edit-unknown' }],
  });
  // The input names `b`, but the files in `fileResult` are the ones listed. The tool type follows
  // each file's kind: the added file appears as `Write` although the call was an `Edit`.
  const applied = call('Edit', { changes: [{ path: 'b' }] }, { fileResult: changes });
  expect(activityOverlay(applied, [applied])).toMatchObject({
    changes: [
      { filePath: 'a', toolType: 'Write' },
      { filePath: 'c', formerPath: 'b', toolType: 'Edit' },
    ],
  });
});

// The extension counts in any case and only in the file's own name, so the folder `old.md` does
// not make a document. Broken JSON opens as code, but an empty JSON file still opens as JSON.
test.each([
  ['Photo.PNG', '', 'image'],
  ['a.json', '{}', 'json'],
  ['a.json', '{', 'code'],
  ['a.json', '', 'json'],
  ['old.md/notes.txt', '', 'code'],
])('%s with "%s" opens as %s', (path, content, type) => expect(fileOverlay(path, { content }).type).toBe(type));
