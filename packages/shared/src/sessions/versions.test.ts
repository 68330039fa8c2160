/*
 * Tests joining two versions of a conversation and aligning message times, with conversations
 * written as short strings.
 */
import { expect, test } from 'vitest';
import { alignTimes, joinMessages } from './versions.ts';

/** Each letter is a message. Its time is the digit behind it, or 0. */
const conversation = (text: string) =>
  [...text.matchAll(/([a-z])(\d?)/g)].map(([, id = '', time]) => ({ id, timestamp: Number(time) }));

// The columns are the test's name, the own messages, the other version and the expected result. In
// "a1 b6 c7" with "a1 x3 y9", both runs follow "a", and 3 is less than 6, so "xy" comes first.
test.each([
  ['nothing is missing', 'abc', 'abc', 'abc'],
  ['an older version', 'abc', 'ab', 'abc'],
  ['a newer version', 'ab', 'abcd', 'abcd'],
  ['an empty version', '', 'ab', 'ab'],
  ['a message keeps its place, although its time is earlier', 'a5 c6', 'a5 b1 c6', 'abc'],
  ['messages of both follow the same one: the earlier run comes first', 'a1 b6 c7', 'a1 x3 y9', 'axybc'],
  ['messages of both follow the same one: the later run comes last', 'a1 b2 c9', 'a1 x3 y4', 'abcxy'],
  ['the order differs', 'abc', 'bxac', 'abxc'],
  ['an answer has moved behind the next question', 'q1 r3 a2', 'q1 a2 r3 b4 s5 t6', 'qrabst'],
  ['an old message has moved to the end', 'abcdex', 'axbcydez', 'abcydexz'],
])('%s', (_, messages, others, joined) => {
  const result = joinMessages(conversation(messages), conversation(others));
  expect(result.map(({ id }) => id).join('')).toBe(joined);
});

test('sorting by time keeps the order after the times were aligned', () => {
  const messages = conversation('a5 b1 c2 d6 e9 f9');
  alignTimes(messages);
  // 1 is earlier than 5 and becomes 6, then 2 becomes 7 and 6 becomes 8. The equal times 9 and 9
  // stay, because a stable sort keeps their order.
  expect(messages.map(({ timestamp }) => timestamp)).toEqual([5, 6, 7, 8, 9, 9]);
});
