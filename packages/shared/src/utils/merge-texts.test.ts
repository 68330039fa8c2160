import { expect, test } from 'vitest';
import { mergeTexts } from './merge-texts.ts';

test.each([
  ['nobody else has written', 'a', 'a!', 'a', 'a!'],
  ['both have written the same', 'a', 'b', 'b', 'b'],
  ['changes in different places', 'a\nb\nc', 'a!\nb\nc', 'a\nb\nc?', 'a!\nb\nc?'],
  ['changes in different places, the other way round', 'a\nb\nc', 'a\nb\nc?', 'a!\nb\nc', 'a!\nb\nc?'],
  ['a line between two that others have changed', '- a\n- b\n- c', '- a\n- b!\n- c', 'x a\n- b\nx c', 'x a\n- b!\nx c'],
  ['a line behind an added one, and before a changed one', 'a\nb', 'a!\nb', 'new\na\nb?', 'new\na!\nb?'],
  ['both have added at the end', 'a\n', 'a\nmine', 'a\ntheirs\n', 'a\ntheirs\nmine'],
  ['both have begun', '', 'mine', 'theirs', 'theirs\nmine'],
  ['the same line', 'a\nb\nc', 'a\nmine\nc', 'a\ntheirs\nc', 'a\ntheirs\nmine\nc'],
  ['a line that the other side has removed', 'a\nb\nc', 'a\nc', 'a\nb?\nc', 'a\nb?\nc'],
  ['everything removed, and one line changed', 'a\nb\nc', '', 'a\nb?\nc', 'a\nb?\nc'],
  ['another kind of line ends', 'a\r\nb', 'a\nb!', 'x\r\na\r\nb', 'x\na\nb!'],
])('%s', (_, read, typed, stored, merged) => expect(mergeTexts(read, typed, stored)).toBe(merged));
