/**
 * Converts a name to lower-case Latin letters, digits and single hyphens. Returns an empty string if the name has no
 * Latin letters and no digits.
 */
export function toSlug(name: string, maxLength = Infinity): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxLength);
}

/** Returns the name if it is free, or else the first free one of `<name>-2`, `<name>-3` and so on. */
export function firstFreeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name;
  for (let number = 2; isTaken(free); number++) free = `${name}-${number}`;
  return free;
}

/** Returns a free id for a new item with this name. Uses `fallback` if the name has no Latin letters or digits. */
export function toFreeId(name: string, fallback: string, takenIds: ReadonlySet<string>): string {
  return firstFreeName(toSlug(name, 30).replace(/-$/, '') || fallback, (id) => takenIds.has(id));
}
