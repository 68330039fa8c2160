/** Whether a sed script does nothing but print: no command or flag that writes a file (`w`) or runs something (`e`). */
export function isReadingSedScript(script: string): boolean {
  return SCRIPT.test(script);
}

// In brackets the end of the text is an ordinary character. A backslash in front of the closing one is read in two ways.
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
