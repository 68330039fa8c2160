/** Checks whether a sed script only prints. It must not write a file (`w`) or run a command (`e`). */
export function isReadingSedScript(script: string): boolean {
  return SCRIPT.test(script);
}

// Matches brackets such as `[/]`, in which a `/` does not end the pattern. A backslash before the closing bracket is
// refused, because versions of sed read it differently.
const BRACKETS = String.raw`\[\^?\]?(?:\[[:.=]\w*[:.=]\]|\\[^\]\n]|[^\]\\\n])*\]`;
const patternUntil = (end: string) => String.raw`(?:${BRACKETS}|\\.|[^[\\\n${end}])*${end}`;
const textUntil = (end: string) => String.raw`(?:\\.|[^\\\n${end}])*${end}`;

const ADDRESS = String.raw`(?:\d+(?:~\d+)?|\$|/${patternUntil('/')}I?)`;
const ADDRESSES = String.raw`${ADDRESS}(?:\s*,\s*(?:[+~]\d+|${ADDRESS}))?\s*(?:!\s*)?`;

const COMMANDS = [
  ...['/', '\\|', '#', ',', ':', '@', '%', '!', '_'].map(
    (end) => `s${end}${patternUntil(end)}${textUntil(end)}[gpiIm\\d]*`,
  ),
  `y/${textUntil('/')}${textUntil('/')}`,
  '[pP=dDnNgGhHxFz{]',
  '[lqQ](?:\\s*\\d+)?',
  '[btT:]\\s*\\w*',
].join('|');

const SCRIPT = new RegExp(String.raw`^(?:[\s;]*(?:(?:${ADDRESSES})?(?:${COMMANDS})|\}))*[\s;]*$`, 's');
