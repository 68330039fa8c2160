import { type Atom, atom, type Getter, type SetStateAction, type WritableAtom } from 'jotai';
import * as storage from '@/lib/local-storage.ts';

/** A list or a record is changed by a function of its stored value, because other windows change it too. */
type Change<Value> = [Value] extends [object] ? (stored: Value) => Value : SetStateAction<Value>;

/**
 * A value in the local storage. When `suffix` is an atom, the value belongs to the workspace or session that the atom
 * names. While it names none, nothing is stored.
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

/** Adds a member, or takes it out. `isIn` says which: another window may have changed the list since it was shown. */
export function withMember<Member>(list: readonly Member[], member: Member, isIn: boolean): Member[] {
  const others = list.filter((each) => each !== member);
  return isIn ? [...others, member] : others;
}

function isFunction<Value>(change: Change<Value> | SetStateAction<Value>): change is (stored: Value) => Value {
  return typeof change === 'function';
}
