/*
 * Checks that one Japanese text is read the same from six byte forms, three of them with a byte
 * order mark.
 */
import { expect, test } from 'vitest';
import { decodeText } from './text-encoding.ts';

const bytes = (hex: string) => Buffer.from(hex.replaceAll(' ', ''), 'hex');

test.each([
  ['UTF-8', Buffer.from('請求、ｱ')],
  ['UTF-8 with a mark', Buffer.from('\uFEFF請求、ｱ')],
  ['Shift_JIS', bytes('90bf 8b81 8141 b1')],
  ['EUC-JP', bytes('c0c1 b5e1 a1a2 8eb1')],
  ['UTF-16', Buffer.from('\uFEFF請求、ｱ', 'utf16le')],
  ['big-endian UTF-16', Buffer.from('\uFEFF請求、ｱ', 'utf16le').swap16()],
])('a text in %s is read', (_, text) => expect(decodeText(text)).toBe('請求、ｱ'));

// The byte ff is valid in none of the tried encodings, so the final lenient decoding replaces it.
test('a text in an unknown encoding keeps its readable characters', () =>
  expect(decodeText(bytes('61 ff 62'))).toBe('a\uFFFDb'));
