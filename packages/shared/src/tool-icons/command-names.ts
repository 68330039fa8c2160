// Finds the programs in a command line, so that an icon can be chosen for it. The result need not be exact, because a
// mistake only shows another icon.

/** Programs that run the command after their own name. */
const PREFIX_COMMANDS = new Set(
  'sudo time nice nohup env timeout strace ltrace ionice taskset watch caffeinate'.split(' '),
);

const SHELLS = new Set(['bash', 'zsh', 'sh']);

// A quotation without a closing quote extends to the end of the text.
const QUOTED = /'[^']*'?|"(?:\\.|[^"\\])*"?|\\./.source;
const COMMAND = new RegExp(`(?:${QUOTED}|&(?!&)|[^'"\\\\&|;])+`, 'gs');
const WORD = new RegExp(`#[^\\n]*|(?:${QUOTED}|[^\\s'"\\\\&|;<>()])+`, 'gs');

/** Returns the programs in a command line, in order. */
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

/** Returns the words of a command, without quotes and comments. */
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
