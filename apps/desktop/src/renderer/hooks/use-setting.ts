import { useState } from 'react';
import { applicationAtom, createResource, useResource } from '@/atoms/resource.ts';
import { reportFailure } from '@/lib/failure.ts';

export interface Setting<Value> {
  value: Value;
  /**
   * Shows the new value immediately and stores it. Calls `onStored` afterwards. If storing fails, shows the old value
   * again, and a toast with the reason.
   */
  set: (value: Value, onStored?: () => void) => void;
}

type Subscribe = (reload: () => void) => () => void;

/**
 * Loads a value from the main process, and loads it again when any setting changes. If the value changes at other
 * times, `subscribe` must watch for these changes instead. Both functions must stay the same, because only those of the
 * first render are used.
 */
export function useLoaded<Value>(load: () => Promise<Value>, subscribe: Subscribe = onSettingsChanged) {
  const [resource] = useState(() =>
    createResource<Value | undefined>({
      name: 'settings',
      keyAtom: applicationAtom,
      initial: undefined,
      load,
      subscribe,
    }),
  );
  return useResource(resource);
}

/**
 * Returns a setting that the main process stores. `read` and `write` are its requests. The value is undefined until it
 * has been read.
 */
export function useSetting<Value>(read: () => Promise<Value>, write: (value: Value) => Promise<void>) {
  const { value, error, reload } = useLoaded(read);
  const setting = useChange(value, async (next) => {
    if (next !== undefined) await write(next);
    await reload();
  });
  return { ...setting, error };
}

/**
 * Returns a value that the user can change. It shows the user's choice until `save` has resolved, and then `stored`
 * again. So `save` must not resolve before `stored` contains the new value, because the old value would appear for a
 * moment.
 */
export function useChange<Value>(stored: Value, save: (value: Value) => Promise<void>): Setting<Value> {
  const [choice, setChoice] = useState<{ value: Value }>();

  function set(value: Value, onStored?: () => void): void {
    const own = { value };
    setChoice(own);
    save(value)
      .then(onStored)
      .catch((error: unknown) => reportFailure('設定を保存できませんでした', error))
      .finally(() => setChoice((latest) => (latest === own ? undefined : latest)));
  }

  return { value: choice ? choice.value : stored, set };
}

function onSettingsChanged(reload: () => void) {
  return window.appBridge.onSettingsChanged(reload);
}
