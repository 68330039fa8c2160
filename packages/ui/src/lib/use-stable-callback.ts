import { useCallback, useLayoutEffect, useRef } from 'react';

/**
 * Returns the same function at each render. This function calls the newest `callback`. Without a `callback`, the result
 * is undefined.
 */
export function useStableCallback<Arguments extends unknown[]>(callback: ((...args: Arguments) => void) | undefined) {
  const newest = useRef(callback);
  useLayoutEffect(() => {
    newest.current = callback;
  });
  const stable = useCallback((...args: Arguments) => newest.current?.(...args), []);
  return callback && stable;
}
