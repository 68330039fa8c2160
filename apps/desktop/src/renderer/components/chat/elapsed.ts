import { useEffect, useState } from 'react';

/** Returns the whole seconds since `startTime`, or since the first render. It updates itself every second. */
export function useElapsedSeconds(startTime?: number): number {
  const [firstDrawn] = useState(Date.now);
  const [now, setNow] = useState(firstDrawn);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, []);
  return Math.max(0, Math.floor((now - (startTime || firstDrawn)) / 1000));
}

/** Examples: "45s", "1:02", "62:05". */
export function formatElapsed(seconds: number): string {
  return seconds < 60 ? `${seconds}s` : `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}

/** Examples: "45s", "2m 34s", "1h 5m", "2h". */
export function formatTaskElapsed(elapsed: number): string {
  const seconds = Math.floor(elapsed);
  if (seconds < 60) return `${seconds}s`;
  const [count, large, small] = seconds < 3600 ? [seconds, 'm', 's'] : [Math.floor(seconds / 60), 'h', 'm'];
  return `${Math.floor(count / 60)}${large}${count % 60 ? ` ${count % 60}${small}` : ''}`;
}
