import { useCallback, useLayoutEffect, useRef } from 'react';

/** Returns the same function at each render. It calls the newest `callback`. Undefined while there is none. */
export function useStableCallback<Arguments extends unknown[]>(callback: ((...args: Arguments) => void) | undefined) {
  const newest = useRef(callback);
  useLayoutEffect(() => {
    newest.current = callback;
  });
  const stable = useCallback((...args: Arguments) => newest.current?.(...args), []);
  return callback && stable;
}
