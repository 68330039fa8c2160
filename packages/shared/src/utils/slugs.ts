/** The name in lower-case letters, digits and single hyphens. Empty when it has none of the first two. */
export function toSlug(name: string, maxLength = Infinity): string {
  return name
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, maxLength);
}

/** The name, or the first of `<name>-2`, `<name>-3` and so on that is not taken. */
export function firstFreeName(name: string, isTaken: (name: string) => boolean): string {
  let free = name;
  for (let number = 2; isTaken(free); number++) free = `${name}-${number}`;
  return free;
}

/** An id for something new that has this name. A name in another script than the Latin one gives the fallback. */
export function toFreeId(name: string, fallback: string, takenIds: ReadonlySet<string>): string {
  return firstFreeName(toSlug(name, 30).replace(/-$/, '') || fallback, (id) => takenIds.has(id));
}
