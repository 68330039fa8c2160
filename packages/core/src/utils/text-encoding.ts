/** Ordered, because text in EUC-JP is mostly valid Shift_JIS too, and hardly ever the other way round. */
const ENCODINGS = ['utf-8', 'euc-jp', 'shift_jis'];

/**
 * Reads a text in the named encoding, or else in the one in which its bytes make sense. With `isCut`, a half character
 * at the end is left out.
 */
export function decodeText(bytes: Uint8Array, encoding?: string, { isCut = false } = {}): string {
  const options = { stream: isCut };
  for (const candidate of encoding ? [encoding] : (byMark(bytes) ?? ENCODINGS)) {
    try {
      return new TextDecoder(candidate, { fatal: !encoding }).decode(bytes, options);
    } catch {
      // An unknown encoding, or bytes that are not written in this one.
    }
  }
  return new TextDecoder().decode(bytes, options);
}

function byMark([first, second]: Uint8Array): string[] | undefined {
  if (first === 0xff && second === 0xfe) return ['utf-16le'];
  if (first === 0xfe && second === 0xff) return ['utf-16be'];
  return undefined;
}
