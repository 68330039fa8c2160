import { type Atom, atom, type Getter, type SetStateAction, type WritableAtom } from 'jotai';
import * as storage from '@/lib/local-storage.ts';

/** A list or a record is never replaced: a function changes the stored one, which other windows change too. */
type Change<Value> = [Value] extends [object] ? (stored: Value) => Value : SetStateAction<Value>;

/**
 * A value of the local storage. With an atom as suffix, it is read anew whenever that names another workspace or
 * session, and is not stored while that names none.
 */
export function storedAtom<Value>(
  key: storage.StorageKey,
  shape: storage.Shape<Value>,
  fallback: NoInfer<Value>,
  suffix?: string | Atom<string | null>,
): WritableAtom<Value, [Change<Value>], void> {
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

/** What was clicked is what was shown, and another window may have changed the list since: so say whether it is to be in. */
export function withMember(list: string[], member: string, isIn: boolean): string[] {
  const others = list.filter((each) => each !== member);
  return isIn ? [...others, member] : others;
}

function isFunction<Value>(change: Change<Value> | SetStateAction<Value>): change is (stored: Value) => Value {
  return typeof change === 'function';
}
