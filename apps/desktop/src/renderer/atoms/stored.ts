import { type Atom, atom, type Getter, type SetStateAction, type WritableAtom } from 'jotai';
import * as storage from '@/lib/local-storage.ts';

/**
 * A value of the local storage. With an atom as suffix, it is read anew whenever that names another workspace or
 * session, and is not stored while that names none. A function that changes the value is given the stored one, so that
 * what another window has stored meanwhile stays.
 */
export function storedAtom<Value>(
  key: storage.StorageKey,
  shape: storage.Shape<Value>,
  fallback: NoInfer<Value>,
  suffix?: string | Atom<string | null>,
): WritableAtom<Value, [SetStateAction<Value>], void> {
  const suffixOf = (get: Getter) => (typeof suffix === 'object' ? get(suffix) : suffix);
  const copyAtom = atom((get) => atom(storage.get(key, shape, fallback, suffixOf(get))));
  return atom(
    (get) => get(get(copyAtom)),
    (get, set, change) => {
      const copy = get(copyAtom);
      const id = suffixOf(get);
      const value = isFunction(change) ? change(storage.get(key, shape, get(copy), id)) : change;
      set(copy, value);
      if (id !== null) storage.set(key, value, id);
    },
  );
}

function isFunction<Value>(change: SetStateAction<Value>): change is (previous: Value) => Value {
  return typeof change === 'function';
}
