import { useState } from 'react';
import { applicationAtom, createResource, useResource } from '@/atoms/resource.ts';
import { reportFailure } from '@/lib/failure.ts';

export interface Setting<Value> {
  value: Value;
  /** Shows the value at once. When it cannot be stored, the stored one is back and a toast says why. */
  set: (value: Value) => void;
}

type Subscribe = (reload: () => void) => () => void;

/**
 * Something that the main process holds. It is read again when any setting changes, or when `subscribe` says so.
 * Later renders cannot change either function.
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

/** A setting with a reader and a writer of its own. Its value is absent until it has been read. */
export function useSetting<Value>(read: () => Promise<Value>, write: (value: Value) => Promise<void>) {
  const { value, error, reload } = useLoaded(read);
  const setting = useChange(value, async (next) => {
    if (next !== undefined) await write(next);
    await reload();
  });
  return { ...setting, error };
}

/** `save` resolves once `stored` is fresh. Until then the user's choice stands above whatever is loaded. */
export function useChange<Value>(stored: Value, save: (value: Value) => Promise<void>): Setting<Value> {
  const [choice, setChoice] = useState<{ value: Value }>();

  function set(value: Value): void {
    const own = { value };
    setChoice(own);
    save(value)
      .catch((error: unknown) => reportFailure('設定を保存できませんでした', error))
      .finally(() => setChoice((latest) => (latest === own ? undefined : latest)));
  }

  return { value: choice ? choice.value : stored, set };
}

/** For a file that nothing reports on: the user may come back from editing it. */
export function onWindowFocus(listener: () => void) {
  window.addEventListener('focus', listener);
  return () => window.removeEventListener('focus', listener);
}

function onSettingsChanged(reload: () => void) {
  return window.appBridge.onSettingsChanged(reload);
}
