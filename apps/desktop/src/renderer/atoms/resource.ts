import { explainFailure } from '@zorva-agent/core/utils';
import { atom, type Atom, useAtomValue } from 'jotai';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

interface ResourceOptions<Value> {
  /** For the log. */
  name: string;
  /** What it is loaded for: the window's workspace, unless another atom is given. For null nothing is loaded. */
  keyAtom?: Atom<string | null>;
  /** The value until the first answer for the key has come. */
  initial: Value;
  load: (key: string) => Promise<Value>;
  /** Calls `reload` whenever the value may have changed, or `take` with the new one. Returns what ends this. */
  subscribe?: (reload: () => void, key: string, take: (value: Value) => void) => () => void;
}

export interface Resource<Value> {
  valueAtom: Atom<Value>;
  /** The first request for the key has ended, with a value or with a failure. */
  isLoadedAtom: Atom<boolean>;
  /** Why the newest request failed. The last good value stays meanwhile. */
  errorAtom: Atom<string | null>;
  /** Resolves when the value is fresh, also if a later request has overtaken this one. Never rejects. */
  reload: () => Promise<void>;
}

interface Answer<Value> {
  key: string;
  value: Value;
  error: string | null;
}

/** For the key of what belongs to the whole application. */
export const applicationAtom = atom('application');

/** Something that the main process holds. It is kept fresh as long as a component reads it. */
export function createResource<Value>(options: ResourceOptions<Value>): Resource<Value> {
  const { name, keyAtom = windowWorkspaceIdAtom, initial, load, subscribe } = options;
  const answerAtom = atom<Answer<Value> | null>(null);
  // After a switch of workspace, not even the first frame shows anything of the old one.
  const currentAtom = atom((get) => {
    const answer = get(answerAtom);
    return answer?.key === get(keyAtom) ? answer : null;
  });
  const valueAtom = atom((get) => {
    const current = get(currentAtom);
    return current ? current.value : initial;
  });
  let newestRequest = 0;
  let newestLoading = Promise.resolve();

  function reload(): Promise<void> {
    newestLoading = request(++newestRequest);
    return newestLoading;
  }

  async function request(id: number): Promise<void> {
    const key = store.get(keyAtom);
    if (key === null) return;
    try {
      const loaded = await load(key);
      if (id !== newestRequest) return newestLoading;
      // Most events do not change this value. The same object then redraws nothing.
      const shown = store.get(valueAtom);
      const value = JSON.stringify(loaded) === JSON.stringify(shown) ? shown : loaded;
      store.set(answerAtom, { key, value, error: null });
    } catch (failure) {
      if (id !== newestRequest) return newestLoading;
      console.error(`Failed to load ${name}:`, failure);
      store.set(answerAtom, { key, value: store.get(valueAtom), error: explainFailure(failure) });
    }
  }

  /** Requests that are on their way are older than this value, and are dropped. */
  function take(key: string, value: Value): void {
    newestRequest++;
    newestLoading = Promise.resolve();
    store.set(answerAtom, { key, value, error: null });
  }

  answerAtom.onMount = () => {
    let unsubscribe: (() => void) | undefined;
    const follow = () => {
      unsubscribe?.();
      const key = store.get(keyAtom);
      unsubscribe =
        key === null
          ? undefined
          : subscribe?.(
              () => void reload(),
              key,
              (value) => take(key, value),
            );
      void reload();
    };
    const stopFollowing = store.sub(keyAtom, follow);
    follow();
    return () => {
      stopFollowing();
      unsubscribe?.();
    };
  };

  return {
    valueAtom,
    isLoadedAtom: atom((get) => get(keyAtom) === null || get(currentAtom) !== null),
    errorAtom: atom((get) => get(currentAtom)?.error ?? null),
    reload,
  };
}

export function useResource<Value>({ valueAtom, isLoadedAtom, errorAtom, reload }: Resource<Value>) {
  return {
    value: useAtomValue(valueAtom),
    loading: !useAtomValue(isLoadedAtom),
    error: useAtomValue(errorAtom) ?? undefined,
    reload,
  };
}
