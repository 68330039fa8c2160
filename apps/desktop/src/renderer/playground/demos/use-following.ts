import { useState } from 'react';

/**
 * Returns state that is set to `given` whenever `given` changes. Between two changes, the preview can set it to other
 * values.
 */
export function useFollowing<Value>(given: Value) {
  const [value, setValue] = useState(given);
  const [lastGiven, setLastGiven] = useState(given);
  if (!Object.is(given, lastGiven)) {
    setLastGiven(given);
    setValue(given);
  }
  return [value, setValue] as const;
}
