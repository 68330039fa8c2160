/*
 * Checks how `createResource` orders competing answers, using requests that stay open until a test
 * settles them. `startResource` mounts the value, which subscribes and sends request 0; each later
 * reload appends another request, so tests settle them by index. The tests share one store, so
 * each mounted resource must be released before the next test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createResource } from './resource.ts';
import { windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

let stopReading = () => {};
// The arrow function reads `stopReading` when the test ends, because `startResource` has replaced
// it by then.
afterEach(() => stopReading());

/** Creates a resource of workspace "a". Returns its requests, which the tests can answer in any order. */
function startResource() {
  const requests: { resolve: (value: string[]) => void; reject: (error: Error) => void }[] = [];
  const listening = new Map<string, () => void>();
  let take = (_: string[]) => {};
  store.set(windowWorkspaceIdAtom, 'a');
  const resource = createResource<string[]>({
    name: 'things',
    initial: [],
    load: () => new Promise((resolve, reject) => requests.push({ resolve, reject })),
    subscribe: (reload, workspaceId, takeValue) => {
      take = takeValue;
      listening.set(workspaceId, reload);
      return () => listening.delete(workspaceId);
    },
  });
  stopReading = store.sub(resource.valueAtom, () => {});
  const answer = async (index: number, outcome: string[] | Error) => {
    if (outcome instanceof Error) requests[index]?.reject(outcome);
    else requests[index]?.resolve(outcome);
    // One microtask is enough: the resource's continuation was queued first, so it has already
    // stored or ignored the outcome.
    await Promise.resolve();
    return store.get(resource.valueAtom);
  };
  return { ...resource, listening, answer, take: (value: string[]) => take(value) };
}

test('after a switch of workspace, a late answer for the old one is ignored', async () => {
  const { valueAtom, isLoadedAtom, listening, answer } = startResource();
  expect(await answer(0, ['of a'])).toEqual(['of a']);
  listening.get('a')?.();

  // Request 1 for "a" is still open here. The switch replaces the subscription and sends request 2
  // for "b".
  store.set(windowWorkspaceIdAtom, 'b');
  expect([store.get(valueAtom), store.get(isLoadedAtom), [...listening.keys()]]).toEqual([[], false, ['b']]);
  expect(await answer(2, ['of b'])).toEqual(['of b']);
  expect(await answer(1, ['of a, late'])).toEqual(['of b']);

  stopReading();
  expect(listening.size).toBe(0);
});

test('a failure and an equal answer both keep the same object', async () => {
  vi.spyOn(console, 'error').mockImplementationOnce(() => {});
  const { errorAtom, reload, answer } = startResource();
  const good = await answer(0, ['good']);

  void reload();
  expect(await answer(1, new Error('damaged'))).toBe(good);
  expect(store.get(errorAtom)).toBe('damaged');

  void reload();
  // `toBe` compares identity: the new array has equal JSON, so the resource keeps the old one.
  expect(await answer(2, ['good'])).toBe(good);
  expect(store.get(errorAtom)).toBeNull();
});

test('a value from an event is not replaced by the answer to an earlier request', async () => {
  const { valueAtom, reload, answer, take } = startResource();
  const reloaded = reload();
  // Makes requests 0 and 1 both outdated, so neither answer is stored, and `reloaded` still
  // resolves.
  take(['told']);
  expect([await answer(1, ['late']), await answer(0, ['later'])]).toEqual([['told'], ['told']]);
  await reloaded;
  expect(store.get(valueAtom)).toEqual(['told']);
});
