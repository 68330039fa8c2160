import { parseDate as parseEnglishDate } from 'chrono-node/en';
import { parseDate as parseJapaneseDate } from 'chrono-node/ja';
import { add, addDays, type Duration, isValid, startOfWeek } from 'date-fns';

const WEEKDAYS = '月火水木金土日';
const WEEKS: Record<string, number> = { 先々: -2, 先: -1, 今: 0, 来: 1, 再来: 2 };
const NEAR_DAYS: Record<string, number> = { 一昨日: -2, おととい: -2, 明後日: 2, あさって: 2 };
const UNITS: Record<string, keyof Duration> = { 日: 'days', 週: 'weeks', 月: 'months', 年: 'years' };

/** Returns the day that some English or Japanese words describe. */
export function readDay(words: string, now = new Date()): Date | undefined {
  const text = words.normalize('NFKC');
  // Chooses one parser by the characters of the text. The English parser must not read Japanese text, because it takes
  // "明日 10:00" (tomorrow at ten) for ten o'clock today.
  const day = /[\p{sc=Han}\p{sc=Hiragana}]/u.test(text)
    ? (readRelativeDay(text, now) ?? parseJapaneseDate(text, now))
    : parseEnglishDate(text, now);
  return day && isValid(day) && day.getFullYear() < 10_000 ? day : undefined;
}

/**
 * Handles words that the Japanese parser does not know or misreads. For example, it reads "来週の金曜日" as the nearest
 * Friday.
 */
function readRelativeDay(text: string, now: Date): Date | undefined {
  const [, week = '', weekday] = /(先々|先|今|再来|来)週の?\s*([月火水木金土日])曜/.exec(text) ?? [];
  if (weekday)
    return addDays(startOfWeek(now, { weekStartsOn: 1 }), (WEEKS[week] ?? 0) * 7 + WEEKDAYS.indexOf(weekday));

  const [, count, unit = '', direction] = /(\d+)[かヶカケ]?([日週月年])間?([後前])/.exec(text) ?? [];
  const duration = UNITS[unit];
  if (duration) return add(now, { [duration]: Number(count) * (direction === '後' ? 1 : -1) });

  const near = Object.entries(NEAR_DAYS).find(([word]) => text.includes(word));
  return near && addDays(now, near[1]);
}
