import { type Atom, atom, type Getter, type SetStateAction, type WritableAtom } from 'jotai';
import * as storage from '@/lib/local-storage.ts';

/**
 * Lists and records are changed by a function that receives the stored value, because other windows may have changed
 * it.
 */
type Change<Value> = [Value] extends [object] ? (stored: Value) => Value : SetStateAction<Value>;

/**
 * An atom whose value is kept in local storage. If `suffix` is an atom, there is one value for each workspace or
 * session id in it. While that id is null, nothing is stored.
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

/** Adds the member if `isIn` is true, and otherwise removes it. Works even if another window has already done so. */
export function withMember<Member>(list: readonly Member[], member: Member, isIn: boolean): Member[] {
  const others = list.filter((each) => each !== member);
  return isIn ? [...others, member] : others;
}

function isFunction<Value>(change: Change<Value> | SetStateAction<Value>): change is (stored: Value) => Value {
  return typeof change === 'function';
}
