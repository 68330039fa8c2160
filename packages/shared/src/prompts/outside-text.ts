// The application tells the model facts in blocks between tags, mostly one a line. Some come from outside: the name of a
// file, what a service answered. Such a text must not end its block, begin another or add a line, or it would speak with
// the application's voice.

/** A text from outside, for a line of a block. */
export function asFact(text: string): string {
  return asQuotation(text.replace(/[\r\n\u2028\u2029]\s*/g, ' '));
}

/** The same with its lines, for a block that holds nothing else. */
export function asQuotation(text: string): string {
  return text.replace(/<(?=\s*\/|[a-z])/gi, '&lt;');
}

/** The same, for a tag's attribute. */
export function asAttribute(text: string): string {
  return asFact(text).replaceAll('"', '&quot;');
}
