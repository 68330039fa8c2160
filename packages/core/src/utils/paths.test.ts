/*
 * Checks `pathStartsWith` under both sets of rules. Each table passes `isWindows` itself, so the
 * results do not depend on the machine that runs the tests.
 */
import { describe, expect, test } from 'vitest';
import { pathStartsWith } from './paths.ts';

describe('pathStartsWith', () => {
  // Excess ".." is dropped at the root but kept in a relative path. An empty folder becomes ".",
  // which contains no absolute path.
  test.each([
    ['the folder itself', '/home/ann', '/home/ann', true],
    ['a file in it', '/home/ann/notes/a.md', '/home/ann/', true],
    ['a sibling whose name begins alike', '/home/ann2/a.md', '/home/ann', false],
    ['the way out through ".."', '/home/ann/../bob/a.md', '/home/ann', false],
    ['more ".." than there are folders', '/../../home/ann/a.md', '/home/ann', true],
    ['anything under the root', '/home', '/', true],
    ['letter case', '/home/Ann/a.md', '/home/ann', false],
    ['a relative path', 'home/ann/a.md', '/home/ann', false],
    ['a relative path that climbs', '../ann/a.md', 'ann', false],
    ['no folder', '/home/ann', '', false],
  ])('%s', (_, file, folder, inside) => expect(pathStartsWith(file, folder, false)).toBe(inside));

  // Both spellings of the share become "/server/share", because leading slashes collapse into one
  // and letters become lower case.
  test.each([
    ['letter case and separators', 'c:/users/ANN/a.md', 'C:\\Users\\Ann', true],
    ['a drive', 'C:\\Users', 'C:\\', true],
    ['the way out through ".."', 'C:\\Users\\Ann\\..\\Bob', 'C:\\Users\\Ann', false],
    ['another drive', 'D:\\Users\\Ann', 'C:\\Users\\Ann', false],
    ['a network share', '//server/share/a.md', '\\\\Server\\Share', true],
  ])('on Windows: %s', (_, file, folder, inside) => expect(pathStartsWith(file, folder, true)).toBe(inside));
});
