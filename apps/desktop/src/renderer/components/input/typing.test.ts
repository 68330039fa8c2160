/*
 * Checks the corrections made while the user types, the choice of the key that sends, and the undo
 * history. The corrections are written as short strings with a caret mark, which `correct` turns
 * into an edit and back. The history tests build their own `EditHistory`, so no steps leak from
 * one test into another.
 */
import { describe, expect, test } from 'vitest';
import { EditHistory } from './field/edit-history.ts';
import { stateAt } from './field/pieces.ts';
import { correctEdit, isSendKey } from './typing.ts';

/** "|" marks the caret. */
function correct(text: string, typed?: string, more = {}): string | null {
  // The index of the mark equals the caret position once the mark is removed. `more` is spread
  // last so that a test can override any field.
  const edit = { value: text.replace('|', ''), previous: '', caret: text.indexOf('|'), typed, ...more };
  const result = correctEdit(edit, true);
  return result && `${result.value.slice(0, result.selection.end)}|${result.value.slice(result.selection.end)}`;
}

// Capitals need no typed space, but symbols do: "A != " stays as it is when nothing was typed, and
// an ideographic space does not count either. The "ß" row grows by one letter, so its caret moves
// from 1 to 2. An open backtick or code fence blocks the symbols, and a closed one does not.
test.each([
  ['h|', 'h', 'H|'],
  ['|ello', undefined, '|Ello'],
  ['ß|', 'ß', 'SS|'],
  ['あ|', undefined, null],
  ['A -> |b', ' ', 'A → |b'],
  ['A <-> |', ' ', 'A ↔ |'],
  ['A.... |', ' ', 'A.… |'],
  ['A != |', undefined, null],
  ['A ->\u3000|', '\u3000', null],
  ['Run `a != |', ' ', null],
  ['Run `a` != |', ' ', 'Run `a` ≠ |'],
  ['```\ngit checkout -- |', ' ', null],
])('%j after typing %j becomes %j', (text, typed, expected) => expect(correct(text, typed)).toBe(expected));

test('the result of an undo is not corrected', () => {
  expect(correct('h|', undefined, { isFromHistory: true })).toBeNull();
});

test.each([
  ['enter', {}, true],
  ['enter', { shiftKey: true }, false],
  ['enter', { shiftKey: true, metaKey: true }, true],
  ['cmd-enter', {}, false],
  ['cmd-enter', { ctrlKey: true }, true],
] as const)('with the setting %s, Enter with %j sends: %s', (setting, held, sends) => {
  expect(isSendKey({ key: 'Enter', shiftKey: false, metaKey: false, ctrlKey: false, ...held }, setting)).toBe(sends);
});

describe('the history', () => {
  function undoAll(edits: [before: string, after: string, group: string | undefined, time: number][]): string[] {
    const history = new EditHistory();
    for (const [before, after, group, time] of edits) history.record(stateAt(before), stateAt(after), group, time);
    const values = [];
    // Each returned state is passed back as the current one, until there is nothing left to undo.
    // The values therefore come newest first.
    for (let state = history.undo(stateAt('')); state; state = history.undo(state)) values.push(state.value);
    return values;
  }

  test('undoes a series of typed letters in one step, which ends at a pause, a deletion or a paste', () => {
    // "a" and "ab" merge, so the last undo goes from "ab" straight to the empty text. The "c"
    // follows a pause of 4900 ms and is its own step. Edits without a group stay separate even 100
    // ms apart.
    expect(
      undoAll([
        ['', 'a', 'insertText', 0],
        ['a', 'ab', 'insertText', 100],
        ['ab', 'abc', 'insertText', 5000],
        ['abc', 'ab', 'deleteContentBackward', 5100],
        ['ab', 'abx', undefined, 5200],
        ['abx', 'abxx', undefined, 5300],
      ]),
    ).toEqual(['abx', 'ab', 'abc', 'ab', '']);
  });

  test('has nothing to redo after a new edit', () => {
    const history = new EditHistory();
    history.record(stateAt(''), stateAt('a'));
    history.undo(stateAt('a'));
    // This edit replaces the undone one, so a redo must not bring "a" back.
    history.record(stateAt(''), stateAt('b'));
    expect(history.redo(stateAt('b'))).toBeUndefined();
  });
});
