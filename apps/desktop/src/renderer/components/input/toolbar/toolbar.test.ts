/*
 * Checks the plain functions behind the toolbar and the composer: context warnings, model titles,
 * token counts, folder paths, recent folders and attachment names. Each test passes values in and
 * compares the result, without rendering a component. No state is shared, so the order of the
 * tests does not matter.
 */
import { expect, test } from 'vitest';
import { attachmentTypeOf, namePastedFiles } from '../attachment-names.ts';
import { formatPathForDisplay, shortenHome, addRecentDir } from '../folders.ts';
import { contextWarning, formatContextSize } from './context-usage.ts';
import { titleOf } from './model-choices.ts';

// The first two rows fix the threshold to a single token. The third shows that a window of 0 does
// not suppress the warning. In the rows after it the count is just as high, so the null comes from
// the model, the provider or the running compaction.
test.each([
  [{ inputTokens: 123_224 }, 'claude-opus-4-6', undefined, null],
  [{ inputTokens: 123_225 }, 'claude-opus-4-6', undefined, 80],
  [{ inputTokens: 900_000, contextWindow: 0 }, 'claude-opus-4-6', undefined, 99],
  [{ inputTokens: 900_000 }, 'unknown', undefined, null],
  [{ inputTokens: 900_000, isCompacting: true }, 'claude-opus-4-6', undefined, null],
  [{ inputTokens: 900_000 }, 'gpt-5.3-codex', undefined, null],
  [{ inputTokens: 900_000 }, 'claude-opus-4-6', 'copilot', null],
])('the warning for %j of %s on %s is %s', (status, model, provider, percent) => {
  expect(contextWarning(status, model, provider)).toBe(percent);
});

test('two versions of a model do not have the same title', () => {
  // The two Sonnet versions would share a short title, so both keep their full id, while the only
  // Haiku is shortened.
  const models = ['claude-sonnet-4-5', 'claude-sonnet-4-6', 'claude-haiku-4-5'];
  expect(models.map((model) => titleOf(model, models))).toEqual(['claude-sonnet-4-5', 'claude-sonnet-4-6', 'Haiku']);
});

test('large numbers of tokens are shortened', () => {
  // The format is chosen before rounding: 9999 still gets a decimal and becomes "10.0k", but
  // 10,000 becomes "10k".
  expect([999, 1250, 9999, 10_000, 2_500_000].map(formatContextSize)).toEqual(['999', '1.3k', '10.0k', '10k', '2.5M']);
});

// The last row has a folder that merely begins with the same letters as the home folder, so the
// prefix must end at a separator.
test.each([
  ['/home/me/app', 'in app', '~/app'],
  ['/home/me', 'in /', '~'],
  ['/home/meg/notes', 'in /home/meg/notes', '/home/meg/notes'],
])('the displayed path of %s', (path, inBadge, inMenu) => {
  expect([formatPathForDisplay(path, '/home/me'), shortenHome(path, '/home/me')]).toEqual([inBadge, inMenu]);
});

test('a recent folder is listed once, and the oldest of 26 is removed', () => {
  const recent = Array.from({ length: 25 }, (_, index) => `/${index}`);
  // Moving "/24" to the front keeps 25 entries. Adding "/new" would make 26, so "/24", the last
  // one, is dropped, and both results end in the same 24 folders.
  expect(addRecentDir(recent, '/24')).toEqual(['/24', ...recent.slice(0, 24)]);
  expect(addRecentDir(recent, '/new')).toEqual(['/new', ...recent.slice(0, 24)]);
});

test('pasted pictures get the numbers after those of the existing ones', () => {
  const files = [
    { name: 'image.png', type: 'image/png' },
    { name: 'report.pdf', type: 'application/pdf' },
    { name: '', type: 'image/jpeg' },
  ];
  // Only the numbers of existing images count, so numbering continues after 2, not after 7. The
  // PDF keeps its name and uses up no number.
  expect(namePastedFiles(files, ['pasted-image-2.png', 'pasted-text-7.txt'])).toEqual([
    'pasted-image-3.png',
    'report.pdf',
    'pasted-image-4.jpeg',
  ]);
});

// The extension is compared without regard to case, and it outweighs the MIME type: "main.ts" is
// text although its type says video.
test.each([
  ['', 'notes.MD', 'text'],
  ['video/mp2t', 'main.ts', 'text'],
  ['', 'sheet.xlsx', 'office'],
  ['application/vnd.oasis.opendocument.text', 'letter.odt', 'unknown'],
])('a file of type %j named %s is %s', (mimeType, name, type) => expect(attachmentTypeOf(mimeType, name)).toBe(type));
