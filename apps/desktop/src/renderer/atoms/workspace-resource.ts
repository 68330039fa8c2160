import { reasonOf } from '@zorva-agent/core/utils';
import { atom, type Atom } from 'jotai';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

interface ResourceOptions<Value> {
  /** For the log. */
  name: string;
  /** Whose it is, the window's unless named. */
  workspaceIdAtom?: Atom<string | null>;
  /** Stands until the first answer for the workspace has come. */
  initial: Value;
  load: (workspaceId: string) => Promise<Value>;
  /** Listens for whatever makes the value stale, and returns the end of that. */
  subscribe?: (reload: () => void, workspaceId: string) => () => void;
}

export interface WorkspaceResource<Value> {
  valueAtom: Atom<Value>;
  /** The first request for the workspace has ended, well or badly. */
  isLoadedAtom: Atom<boolean>;
  /** Why the newest request failed. The last good value stays meanwhile. */
  errorAtom: Atom<string | null>;
  /** Resolves when the value is fresh, also if a later request has overtaken this one. Never rejects. */
  reload: () => Promise<void>;
}

interface Answer<Value> {
  workspaceId: string;
  value: Value;
  error: string | null;
}

/** Something of a workspace that the main process holds. It is kept fresh as long as anything reads it. */
export function workspaceResource<Value>(options: ResourceOptions<Value>): WorkspaceResource<Value> {
  const { name, workspaceIdAtom = windowWorkspaceIdAtom, initial, load, subscribe } = options;
  const answerAtom = atom<Answer<Value> | null>(null);
  // A switch of workspace shows nothing of the old one, not for a single frame.
  const currentAtom = atom((get) => {
    const answer = get(answerAtom);
    return answer?.workspaceId === get(workspaceIdAtom) ? answer : null;
  });
  const valueAtom = atom((get) => get(currentAtom)?.value ?? initial);
  let newestRequest = 0;
  let newestLoading = Promise.resolve();

  function reload(): Promise<void> {
    newestLoading = ask(++newestRequest);
    return newestLoading;
  }

  async function ask(request: number): Promise<void> {
    const workspaceId = store.get(workspaceIdAtom);
    if (!workspaceId) return;
    try {
      const loaded = await load(workspaceId);
      if (request !== newestRequest) return newestLoading;
      // Most events change nothing of a given list: the same object redraws nothing.
      const shown = store.get(valueAtom);
      const value = JSON.stringify(loaded) === JSON.stringify(shown) ? shown : loaded;
      store.set(answerAtom, { workspaceId, value, error: null });
    } catch (failure) {
      if (request !== newestRequest) return newestLoading;
      console.error(`[workspace] Failed to load ${name}:`, failure);
      store.set(answerAtom, { workspaceId, value: store.get(valueAtom), error: reasonOf(failure) });
    }
  }

  answerAtom.onMount = () => {
    let unsubscribe: (() => void) | undefined;
    const follow = () => {
      unsubscribe?.();
      const workspaceId = store.get(workspaceIdAtom);
      unsubscribe = workspaceId ? subscribe?.(() => void reload(), workspaceId) : undefined;
      void reload();
    };
    const stopFollowing = store.sub(workspaceIdAtom, follow);
    follow();
    return () => {
      stopFollowing();
      unsubscribe?.();
    };
  };

  return {
    valueAtom,
    isLoadedAtom: atom((get) => get(currentAtom) !== null),
    errorAtom: atom((get) => get(currentAtom)?.error ?? null),
    reload,
  };
}
