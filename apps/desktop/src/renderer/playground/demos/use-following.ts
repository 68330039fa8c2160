import { useState } from 'react';

/** State that a preview changes by itself, and that a control overwrites whenever it changes. */
export function useFollowing<Value>(given: Value) {
  const [value, setValue] = useState(given);
  const [lastGiven, setLastGiven] = useState(given);
  if (!Object.is(given, lastGiven)) {
    setLastGiven(given);
    setValue(given);
  }
  return [value, setValue] as const;
}
