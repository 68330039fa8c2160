import { useCallback, useLayoutEffect, useRef } from 'react';

/** One function for a component's whole life, which calls the newest that it was given. Absent while that is. */
export function useStableCallback<Arguments extends unknown[]>(callback: ((...args: Arguments) => void) | undefined) {
  const newest = useRef(callback);
  useLayoutEffect(() => {
    newest.current = callback;
  });
  const stable = useCallback((...args: Arguments) => newest.current?.(...args), []);
  return callback && stable;
}
