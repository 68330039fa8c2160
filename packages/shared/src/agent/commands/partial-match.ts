/**
 * Returns the length of the longest beginning of the text that could still become a match of the pattern: 4 for the
 * pattern `git log` and the text `git push`. Returns null if the pattern cannot be converted.
 */
export function countAccepted(pattern: string, text: string): number | null {
  let beginning: RegExp;
  try {
    beginning = new RegExp(`^(?:${forBeginnings(pattern)})$`, 's');
  } catch {
    return null;
  }
  let accepted = 0;
  let refused = text.length + 1;
  while (refused - accepted > 1) {
    const middle = Math.floor((accepted + refused) / 2);
    if (beginning.test(text.slice(0, middle))) accepted = middle;
    else refused = middle;
  }
  return accepted;
}

const TOKEN = new RegExp(
  [
    String.raw`(?<stays>[|^$]|\\[bB]|[*+?]\??|\{\d+(?:,\d*)?\}\??)`, // alternatives, assertions, quantifiers
    String.raw`(?<opens>\((?:\?(?::|<?[=!]|<\w+>))?)`,
    String.raw`\\(?:x[\da-f]{2}|u[\da-f]{4}|c.|k<\w+>|.)|\[(?:\\.|[^\]\\])*\]|.`, // a character in any form
  ].join('|'),
  'gis',
);

/**
 * Converts a pattern so that it also matches the beginning of a text: `ab` becomes `(?:a|$)(?:b|$)`, which also matches
 * `a`.
 */
function forBeginnings(pattern: string): string {
  let result = '';
  const endings: string[] = [];
  for (const { 0: text, groups } of pattern.matchAll(TOKEN)) {
    if (groups?.opens) {
      const isAssertion = /[=!]$/.test(text);
      endings.push(isAssertion ? ')' : ')|$)');
      result += isAssertion ? text : `(?:${text}`;
    } else if (text === ')') {
      result += endings.pop() ?? ')';
    } else {
      result += groups?.stays ? text : `(?:${text}|$)`;
    }
  }
  return result;
}
