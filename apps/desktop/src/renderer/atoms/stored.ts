import { type Atom, atom, type Getter, type SetStateAction, type WritableAtom } from 'jotai';
import * as storage from '@/lib/local-storage.ts';

/**
 * The argument for changing a stored value. A list or record can only be changed by a function that receives the stored
 * value, because another window may have changed it.
 */
type Change<Value> = [Value] extends [object] ? (stored: Value) => Value : SetStateAction<Value>;

/**
 * Creates an atom whose value is kept in local storage. If `suffix` is an atom, it contains the id of a workspace or
 * session, and each id has its own value. While the id is null, nothing is stored.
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

/**
 * Returns the list with the member if `isIn` is true, and without the member if it is false. Nothing is added twice,
 * even if another window has already made the same change.
 */
export function withMember<Member>(list: readonly Member[], member: Member, isIn: boolean): Member[] {
  const others = list.filter((each) => each !== member);
  return isIn ? [...others, member] : others;
}

function isFunction<Value>(change: Change<Value> | SetStateAction<Value>): change is (stored: Value) => Value {
  return typeof change === 'function';
}
