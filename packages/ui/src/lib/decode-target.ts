/** Decodes the percent-encoding in the target of a link or an image. */
export function decodeTarget(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    // Expected for a file name with a plain "%", such as "100%.txt".
    return target;
  }
}

/**
 * Decodes a link's target for its tooltip. The tooltip must show the real host, so it leaves out the user name: the
 * link "https://bank.test%2F@other.test" leads to other.test. Control characters stay encoded, because some of them
 * reverse the text that follows.
 */
export function describeTarget(target: string): string {
  const address = /^https?:/i.test(target) ? URL.parse(target) : null;
  if (address) address.username = address.password = '';
  return decodeTarget(address?.href ?? target).replace(/[\p{Cc}\p{Bidi_Control}]/gu, encodeURIComponent);
}
