import { reasonOf } from '@zorva-agent/core/utils';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { reportFailure } from '@/lib/failure.ts';

export interface Loaded<Value> {
  /** Absent until the first answer. After a failure the last good one stays. */
  value?: Value;
  error?: string;
  /** Resolves when the value is fresh, also if a later request has overtaken this one. Never rejects. */
  reload: () => Promise<void>;
}

export interface Setting<Value> {
  value: Value;
  /** Shows the value at once. When it cannot be stored, the stored one is back and a toast says why. */
  set: (value: Value) => void;
}

type Subscribe = (reload: () => void) => () => void;

/** Something that the main process holds. It is read again when any setting changes, or at what `subscribe` names. */
export function useLoaded<Value>(load: () => Promise<Value>, subscribe: Subscribe = onSettingsChanged): Loaded<Value> {
  const [answer, setAnswer] = useState<Omit<Loaded<Value>, 'reload'>>({});
  const newest = useRef(Promise.resolve());

  function reload(): Promise<void> {
    const request: Promise<void> = load().then(
      (value) => (request === newest.current ? setAnswer({ value }) : newest.current),
      (error: unknown) => {
        console.error('Failed to load settings:', error);
        if (request !== newest.current) return newest.current;
        return setAnswer(({ value }) => ({ value, error: reasonOf(error) }));
      },
    );
    newest.current = request;
    return request;
  }

  const follow = useEffectEvent(() => void reload());
  useEffect(() => {
    follow();
    return subscribe(follow);
  }, [subscribe]);

  return { ...answer, reload };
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
