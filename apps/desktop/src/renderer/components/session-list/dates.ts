import { format, isToday, isYesterday, startOfDay } from 'date-fns';
import type { SessionMeta } from '@/atoms/sessions.ts';

/** Sessions with a common header. */
export interface Section {
  key: string;
  label: string;
  sessions: SessionMeta[];
  /** Draws more of the rows before this section. Only set if some of them are not drawn yet. */
  loadBefore?: () => void;
}

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;
const DAY = 24 * HOUR;

/** Groups sessions by local day. They must be sorted with the newest first. */
export function groupSessionsByDate(sessions: SessionMeta[]): Section[] {
  const days = new Map<number, SessionMeta[]>();
  for (const session of sessions) {
    const day = startOfDay(session.lastMessageAt ?? 0).getTime();
    const ofTheDay = days.get(day);
    if (ofTheDay) ofTheDay.push(session);
    else days.set(day, [session]);
  }
  return Array.from(days, ([day, ofTheDay]) => ({
    key: `day-${day}`,
    label: formatDateHeader(day),
    sessions: ofTheDay,
  }));
}

export function formatDateHeader(day: number): string {
  if (isToday(day)) return '今日';
  return isYesterday(day) ? '昨日' : format(day, 'MMM d');
}

/** Examples: "45s", "7m", "2h", "3d", "5mo", "1y". */
export function formatShortDistance(instant: number, now = Date.now()): string {
  const distance = Math.abs(now - instant);
  if (distance < MINUTE) return `${Math.floor(distance / 1000)}s`;
  if (distance < HOUR) return `${Math.floor(distance / MINUTE)}m`;
  // Compares local times, because a day on which the clocks change does not have 24 hours.
  const days = Math.floor(Math.abs(onTheWallClock(now) - onTheWallClock(instant)) / DAY);
  if (distance < DAY || days === 0) return `${Math.floor(distance / HOUR)}h`;
  if (days < 30) return `${days}d`;
  return days < 360 ? `${Math.floor(days / 30)}mo` : `${Math.max(1, Math.floor(days / 365))}y`;
}

function onTheWallClock(instant: number): number {
  return instant - new Date(instant).getTimezoneOffset() * MINUTE;
}
