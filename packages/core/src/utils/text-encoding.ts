/**
 * The encodings in the order in which they are tried. EUC-JP comes before Shift_JIS, because most EUC-JP text is also
 * valid Shift_JIS, but Shift_JIS text is hardly ever valid EUC-JP.
 */
const ENCODINGS = ['utf-8', 'euc-jp', 'shift_jis'];

/**
 * Decodes a text in the given encoding. Without an encoding, the first one that fits the bytes is used. If `isCut` is
 * true, an incomplete character at the end of the text is left out.
 */
export function decodeText(bytes: Uint8Array, encoding?: string, { isCut = false } = {}): string {
  const options = { stream: isCut };
  for (const candidate of encoding ? [encoding] : (byMark(bytes) ?? ENCODINGS)) {
    try {
      return new TextDecoder(candidate, { fatal: !encoding }).decode(bytes, options);
    } catch {
      // Expected if the encoding is unknown or does not fit the bytes. The next encoding is tried then.
    }
  }
  return new TextDecoder().decode(bytes, options);
}

function byMark([first, second]: Uint8Array): string[] | undefined {
  if (first === 0xff && second === 0xfe) return ['utf-16le'];
  if (first === 0xfe && second === 0xff) return ['utf-16be'];
  return undefined;
}
