/** What a link or an image names, as a person would write it. */
export function decodeTarget(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    // A "%" that is part of the name.
    return target;
  }
}
