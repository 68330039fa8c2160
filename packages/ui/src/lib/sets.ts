/** Returns a copy of the set. The item is removed from the copy if the set contains it, and added if not. */
export function toggled<Item>(set: ReadonlySet<Item>, item: Item): Set<Item> {
  const next = new Set(set);
  if (!next.delete(item)) next.add(item);
  return next;
}
