import { ANY_TEXT, MAX_PATH_LENGTH } from './possible-texts.ts';
import { findIn, is, kindOf, parse, type Shell, type WordNode } from './syntax.ts';
import { readWord, type Word } from './words.ts';

export type ShellWord = Pick<Word, 'text' | 'isExact'>;

export interface Script {
  /** All words, including those in redirections and loops. */
  words: string[];
  /** The words that the shell expands, such as `*.ts` or `$NAME`. */
  patterns: string[];
  /** The words of each command. Commands that are connected by pipes are in the same list. */
  pipelines: (readonly ShellWord[])[][];
  /** The variables that are set for a single command, such as `CI=1` in `CI=1 make`. */
  settings: string[];
  /** The files that commands read as their input, such as `a` in `sort < a`. */
  inputs: ShellWord[];
  /** The expansions of variables, such as `${NAME:-text}`. */
  expansions: string[];
}

/** The parser's numbers for `|` and `|&`. */
const PIPES = [12, 13];

/** Matches an environment variable in PowerShell, such as `$env:PATH`. */
const ENVIRONMENT_VARIABLE = /\$\{?env:\w+/gi;

export function readScript(command: string, shell: Shell, maxLength: number): Script {
  // PowerShell escapes characters with a backtick, and separates folders with a backslash. The parser expects bash, in
  // which the backslash would be an escape. So backticks are removed, and backslashes become slashes.
  const source = shell === 'powershell' ? command.replaceAll('`', '').replaceAll('\\', '/') : command;
  const script: Script = { words: [], patterns: [], pipelines: [], settings: [], inputs: [], expansions: [] };
  try {
    if (source.length > maxLength) throw new Error('too long');
    const { statements, textOf } = parse(source);
    const read = (node: WordNode): ShellWord => {
      const { text, isExact } = readWord(node, textOf);
      if (isExact) return { text, isExact };
      // Only the shell can resolve an escape such as `\x2e`, so the escape is replaced by a pattern for any text.
      const pattern = text.replace(/\\(?:[xu][\da-f]{1,8}|[0-7]{1,3}|c?.)/gi, ANY_TEXT);
      script.patterns.push(pattern);
      return { text: pattern, isExact };
    };
    let pipelineEnd = 0;
    for (const statement of statements) {
      findIn(statement, (node) => {
        const isInPipeline = node.Pos().Offset() < pipelineEnd;
        if (!isInPipeline && is(node, 'BinaryCmd') && PIPES.includes(node.Op)) {
          script.pipelines.push([]);
          pipelineEnd = node.End().Offset();
        }
        if (is(node, 'Word')) script.words.push(read(node).text);
        if (is(node, 'CallExpr')) {
          if (!isInPipeline) script.pipelines.push([]);
          script.pipelines.at(-1)?.push(node.Args.map(read));
          script.settings.push(...node.Assigns.map(textOf));
        }
        if (is(node, 'Redirect') && /^\d*</.test(textOf(node))) script.inputs.push(read(node.Word));
        if (kindOf(node) === 'ParamExp') script.expansions.push(textOf(node));
      });
    }
    if (shell === 'powershell') script.expansions.push(...(source.match(ENVIRONMENT_VARIABLE) ?? []));
    return script;
  } catch {
    // The command is too long, or it is invalid in bash but may be valid in another shell. So it is only split at its
    // spaces and separators.
    const asWord = (text: string) => ({ text, isExact: false });
    return {
      words: [source],
      patterns: [],
      pipelines: [source.split(/[;|&\n]+/).map((line) => line.trim().split(/\s+/).map(asWord))],
      settings: [],
      inputs: [asWord(source)],
      expansions: source.match(/\$\{?(?:env:)?\w+/gi) ?? [],
    };
  }
}

/**
 * Returns all parts of a text that may be a path: the whole text, quoted parts, and the values in `--file=a`, `-fa` or
 * `@a`.
 */
export function namesIn(text: string): string[] {
  const quoted = text.match(/"[^"\n]*"|'[^'\n]*'/g) ?? [];
  const parts = text.split(/[\s"'=,;|&()<>@]+|(?<!\b[a-z]|\$env):/i);
  const values = parts.flatMap((part) => /^-\w(.+)$/s.exec(part)?.[1] ?? []);
  const names = [text, ...quoted.map((part) => part.slice(1, -1)), ...parts, ...values];
  return names.filter((name) => name !== '' && name.length <= MAX_PATH_LENGTH);
}
