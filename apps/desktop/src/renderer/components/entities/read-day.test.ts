/*
 * Checks `readDay` against a fixed moment, comparing only the day and expecting undefined for text
 * without a usable date.
 */
import { format } from 'date-fns';
import { expect, test } from 'vitest';
import { readDay } from './read-day.ts';

/**
 * Month 0 is January. This week began on Monday the 26th, so next week's Friday is 7 + 4 days
 * later, 6 February.
 */
const SATURDAY = new Date(2026, 0, 31, 13);

test.each([
  ['tomorrow', '2026-02-01'],
  ['March 3, 2031', '2031-03-03'],
  ['明日 10:00', '2026-02-01'],
  ['2027年3月5日 15:00', '2027-03-05'],
  ['２０２７／１／３０', '2027-01-30'],
  ['来週の金曜日', '2026-02-06'],
  ['再来週月曜', '2026-02-09'],
  ['今週金曜', '2026-01-30'],
  ['あさって', '2026-02-02'],
  ['３日後', '2026-02-03'],
  ['2週間前', '2026-01-17'],
  ['1ヶ月後', '2026-02-28'],
  ['99999999999日後', undefined],
  ['no such day', undefined],
])('%s is %s', (words, expected) => {
  const day = readDay(words, SATURDAY);
  expect(day && format(day, 'yyyy-MM-dd')).toBe(expected);
});
