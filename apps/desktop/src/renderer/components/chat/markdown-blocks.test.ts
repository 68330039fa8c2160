/*
 * Checks where splitIntoBlocks cuts a text: at fences and empty lines outside code, but not at a
 * line of spaces.
 */
import { expect, test } from 'vitest';
import { splitIntoBlocks } from './markdown-blocks.ts';

test.each([
  ['a blank line in code does not end a block', 'a\n```js\nb\n\nc\n```\nd', ['a', '```js\nb\n\nc\n```', 'd']],
  ['code that is still being written', 'a\n\n```\nb\n\n', ['a', '```\nb']],
  ['a line of spaces is not blank', 'a\n \nb\n\n  ', ['a\n \nb']],
])('%s', (_, text, blocks) => expect(splitIntoBlocks(text)).toEqual(blocks));
