/**
 * How many characters of a text can be the beginning of something that the pattern matches, or null for a pattern that
 * cannot be turned into one for beginnings.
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

// An alternative, a quantifier, a closing bracket or an assertion stays as it is; a character, class or group counts.
const TOKEN =
  /(?<stays>[|^$)]|\\[bB]|[*+?]\??|\{\d+(?:,\d*)?\}\??)|(?<opens>\((?:\?(?::|<?[=!]|<\w+>))?)|\\(?:x[\da-f]{2}|u[\da-f]{4}|c.|k<\w+>|.)|\[(?:\\.|[^\]\\])*\]|./gis;

/** Each character may also be missing at the end of the text: `ab` becomes `(?:a|$)(?:b|$)`. */
function forBeginnings(pattern: string): string {
  let result = '';
  const groups: string[] = [];
  for (const token of pattern.matchAll(TOKEN)) {
    const [text] = token;
    if (token.groups?.opens !== undefined) {
      const isAssertion = /[=!]$/.test(text);
      groups.push(isAssertion ? ')' : '|$)');
      result += isAssertion ? text : `(?:${text}`;
    } else if (text === ')') {
      result += groups.pop() === ')' ? ')' : ')|$)';
    } else {
      result += token.groups?.stays === undefined ? `(?:${text}|$)` : text;
    }
  }
  return result;
}
