import { useState } from 'react';

/** Returns a state and its setter, like `useState`. Whenever `given` changes, the state becomes `given` again. */
export function useFollowing<Value>(given: Value) {
  const [value, setValue] = useState(given);
  const [lastGiven, setLastGiven] = useState(given);
  if (!Object.is(given, lastGiven)) {
    setLastGiven(given);
    setValue(given);
  }
  return [value, setValue] as const;
}
