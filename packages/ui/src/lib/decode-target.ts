/** What a link or an image names, as a person would write it. */
export function decodeTarget(target: string): string {
  try {
    return decodeURIComponent(target);
  } catch {
    // A "%" that is part of the name.
    return target;
  }
}

/**
 * The same for the tip of a link, where nothing may hide the host that an address leads to: "bank.test%2F@other.test"
 * leads to other.test, and some characters turn the letters behind them.
 */
export function describeTarget(target: string): string {
  const address = /^https?:/i.test(target) ? URL.parse(target) : null;
  if (address) address.username = address.password = '';
  return decodeTarget(address?.href ?? target).replace(/[\p{Cc}\p{Bidi_Control}]/gu, encodeURIComponent);
}
