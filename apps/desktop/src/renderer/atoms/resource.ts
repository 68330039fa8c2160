import { explainFailure } from '@zorva-agent/core/utils';
import { atom, type Atom, useAtomValue } from 'jotai';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

interface ResourceOptions<Value> {
  /** The name of the value in log messages, such as "the notes". */
  name: string;
  /**
   * Contains the id for which the value is loaded, by default the id of the window's workspace. If the id is null,
   * nothing is loaded.
   */
  keyAtom?: Atom<string | null>;
  /** The value until the first one is loaded. */
  initial: Value;
  load: (key: string) => Promise<Value>;
  /**
   * Starts to watch for changes. It must call `reload` when the value may have changed, or `take` with the new value.
   * Returns a function that stops this.
   */
  subscribe?: (reload: () => void, key: string, take: (value: Value) => void) => () => void;
}

export interface Resource<Value> {
  valueAtom: Atom<Value>;
  /** True after the first request for the key has succeeded or failed. */
  isLoadedAtom: Atom<boolean>;
  /** The error of the latest request, if it failed. `valueAtom` then keeps the last value. */
  errorAtom: Atom<string | null>;
  /**
   * Loads the value again. Resolves when the value is up to date, even if a newer request has replaced this one. Never
   * rejects.
   */
  reload: () => Promise<void>;
}

interface Answer<Value> {
  key: string;
  value: Value;
  error: string | null;
}

/** Use this as `keyAtom` if the value belongs to the whole application and not to a workspace. */
export const applicationAtom = atom('application');

/** Creates a value that is loaded from the main process. The value is kept up to date as long as a component uses it. */
export function createResource<Value>(options: ResourceOptions<Value>): Resource<Value> {
  const { name, keyAtom = windowWorkspaceIdAtom, initial, load, subscribe } = options;
  const answerAtom = atom<Answer<Value> | null>(null);
  // Hides the answer if it belongs to another id, so that the data of the previous workspace disappears after a switch.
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
      // Keeps the old object if its content has not changed, so that no component is rendered again.
      const shown = store.get(valueAtom);
      const value = JSON.stringify(loaded) === JSON.stringify(shown) ? shown : loaded;
      store.set(answerAtom, { key, value, error: null });
    } catch (failure) {
      if (id !== newestRequest) return newestLoading;
      console.error(`Failed to load ${name}:`, failure);
      store.set(answerAtom, { key, value: store.get(valueAtom), error: explainFailure(failure) });
    }
  }

  /** Sets a new value. Ignores the answers to running requests, because they are older. */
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
