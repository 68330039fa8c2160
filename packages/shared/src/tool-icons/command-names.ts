// Which programs a command line runs, as far as an icon needs to know: a wrong answer only shows another icon.

/** They run the command that follows them. */
const PREFIX_COMMANDS = new Set(
  'sudo time nice nohup env timeout strace ltrace ionice taskset watch caffeinate'.split(' '),
);

const SHELLS = new Set(['bash', 'zsh', 'sh']);

// An open quote reaches to the end.
const QUOTED = /'[^']*'?|"(?:\\.|[^"\\])*"?|\\./.source;
const COMMAND = new RegExp(`(?:${QUOTED}|&(?!&)|[^'"\\\\&|;])+`, 'gs');
const WORD = new RegExp(`#[^\\n]*|(?:${QUOTED}|[^\\s'"\\\\&|;<>()])+`, 'gs');

/** The programs of a command line, in order. */
export function extractCommandNames(commandLine: string): string[] {
  return splitCommands(commandLine).flatMap((command) => extractCommandName(command) ?? []);
}

export function splitCommands(commandLine: string): string[] {
  const commands = commandLine.match(COMMAND) ?? [];
  return commands.map((command) => command.trim()).filter(Boolean);
}

export function extractCommandName(command: string): string | undefined {
  const words = splitWords(command);
  let at = 0;
  const skip = (pattern: RegExp) => {
    while (pattern.test(words[at] ?? '')) at++;
  };
  const readProgram = () => words[at++]?.replace(/^.*\//s, '') ?? '';

  skip(/^[a-z_]\w*=/i);
  let program = readProgram();
  while (PREFIX_COMMANDS.has(program)) {
    skip(/^-/);
    if (program === 'timeout' && /^\d/.test(words[at] ?? '')) at++;
    program = readProgram();
  }
  if (SHELLS.has(program)) {
    const option = words.findIndex((word, index) => index >= at && /^-.*c/.test(word));
    const script = option < 0 ? undefined : words[option + 1];
    if (script !== undefined) return extractCommandName(script);
  }
  return program || undefined;
}

/** Without their quotes, and without comments. */
function splitWords(command: string): string[] {
  const words = (command.match(WORD) ?? []).filter((word) => !word.startsWith('#'));
  return words.map((word) =>
    word.replace(
      /'([^']*)'?|"((?:\\.|[^"\\])*)"?|\\(.)/gs,
      (_, single?: string, double?: string, escaped?: string) =>
        single ?? double?.replace(/\\(["\\$`\n])/g, '$1') ?? escaped ?? '',
    ),
  );
}
