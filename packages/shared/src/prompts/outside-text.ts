// Escapes texts from outside, such as a file's name or a service's answer, before the model receives them. The
// application gives the model facts in blocks between tags, mostly one fact per line. A text from outside must not end
// its block, start another block or add a line, because the model would take what follows for a statement of the
// application.

/** Escapes a text and joins its lines, so that it can stand on a single line of a block. */
export function asFact(text: string): string {
  return asQuotation(text.replace(/[\r\n\u2028\u2029]\s*/g, ' '));
}

/** Escapes a text but keeps its lines. Use this only for a block that contains nothing else. */
export function asQuotation(text: string): string {
  return text.replace(/<(?=\s*\/|[a-z])/gi, '&lt;');
}

/** Escapes a text for an attribute of a tag. */
export function asAttribute(text: string): string {
  return asFact(text).replaceAll('"', '&quot;');
}
