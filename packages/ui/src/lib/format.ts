/**
 * Builds short display labels; durations and token counts that are negative or not finite get a
 * fixed fallback.
 */
export function formatDuration(milliseconds: number): string {
  if (!Number.isFinite(milliseconds) || milliseconds < 0) return '--';
  if (milliseconds < 60_000) return `${(milliseconds / 1000).toFixed(1)}s`;
  const seconds = Math.round(milliseconds / 1000);
  // Rounding can reach 120 early: 119,600 ms gives 120 seconds but only 1 whole minute, so the
  // minimum makes it "2m+".
  return seconds < 120 ? `1m ${seconds - 60}s` : `${Math.max(2, Math.floor(milliseconds / 60_000))}m+`;
}

export function formatTokenCount(count: number): string {
  if (!Number.isFinite(count) || count < 0) return '0';
  const whole = Math.floor(count);
  return whole < 1000 ? String(whole) : `${(whole / 1000).toFixed(whole < 10_000 ? 1 : 0)}k`;
}

/** Returns the number with its noun, such as "1 row" or "2 rows". */
export function countOf(count: number, noun: string): string {
  return `${count} ${noun}${count === 1 ? '' : 's'}`;
}
