import type { Word } from '../words.ts';

/**
 * Allows a script that only prints. It must not run a command, write a file, or read another file or the environment.
 */
export function readingAwk(args: readonly Word[]): string | undefined {
  let start = 0;
  while (/^-[Fv]/.test(args[start]?.text ?? '')) start += args[start]?.text.length === 2 ? 2 : 1;
  const script = args[start];
  const isPlain = args.slice(0, start).every(({ isSingle }) => isSingle);
  return script?.isExact && isPlain && SCRIPT.test(script.text)
    ? undefined
    : 'Its script may write files or run commands. Use plain expressions, without `>` or `|` behind print';
}

const BRACKETS = String.raw`\[(?!\^?\])(?:\[:\w+:\]|\\.|[^\]\\/\n[])+\]`;

// Each part of a script matches exactly one of these patterns, so that even a long script is searched quickly.
const TOKENS = [
  String.raw`[\s\-+*%^!<=~?:,.()[\]$]|&&|\|\|`,
  String.raw`\d+(?!\d)`,
  // A name. It may not even end with one of these words, because `1e5system()` is a number and a call.
  String.raw`(?!\w*(?:print|system|getline|ENVIRON|PROCINFO|ARG[CV]|SYMTAB|FUNCTAB))[a-zA-Z_]\w*\b`,
  String.raw`"(?:\\.|[^"\\\n])*"`,
  // a pattern such as `/a/`, which can only begin where a value is expected
  String.raw`/(?<=(?:^|[(,{};!~&|])\s*/)(?:\\.|${BRACKETS}|[^/\\[\n])+/`,
  // A division. If another `/` follows, the text before it must also be harmless as a pattern.
  String.raw`/(?<=[\w)\]]\s*/)(?=[\w .$()*+%-]*[\w)] ?/|[^/]*$)`,
].join('|');

// After `print`, the sign `>` writes to a file. Elsewhere it compares two values.
const SCRIPT = new RegExp(`^(?!-)(?:${TOKENS}|[{};>]|printf?\\b(?:${TOKENS})*(?=[;}]|$))*$`);
