import { findIn, is, kindOf, type Node, type Script, type WordNode } from './syntax.ts';
import { steersPrograms } from './variables.ts';
import { hasUnknownEscape } from './words.ts';

/** A part of a word that makes the shell run a command, or can do so, such as `$(rm f)` in `ls $(rm f)`. */
interface HiddenCommand {
  /** The general form of the part, such as `$()`. It is shown in the message to the model. */
  pattern: string;
  explanation: string;
}

export function findHiddenCommand(node: Node, textOf: Script['textOf']): HiddenCommand | undefined {
  const hidden = findIn(node, (inner) => describe(inner, textOf));
  return hidden && { ...hidden, explanation: `${hidden.explanation} (found in: ${textOf(node)})` };
}

function describe(node: Node, textOf: Script['textOf']): HiddenCommand | undefined {
  switch (kindOf(node)) {
    case 'CmdSubst':
      return { pattern: '$()', explanation: 'Command substitution $(...) executes embedded commands' };
    case 'ProcSubst':
      return { pattern: '<() or >()', explanation: 'Process substitution executes commands' };
    case 'ParamExp':
      if (PLAIN_EXPANSION.test(textOf(node)) || assignsPlainText(textOf(node))) return undefined;
      return { pattern: '${...}', explanation: 'This can run what stands in the variable. Use $NAME or ${NAME} alone' };
    case 'ArithmExp':
      if (PLAIN_ARITHMETIC.test(textOf(node))) return undefined;
      return { pattern: '$((...))', explanation: 'Names in arithmetic can run commands. Use numbers alone' };
    case 'ExtGlob':
      return { pattern: '*(...)', explanation: 'Some shells run code in such a pattern. Use * and ? alone' };
  }
  if (is(node, 'DblQuoted') && node.Dollar) {
    return { pattern: '$"..."', explanation: 'The translation of a text can run commands. Leave out the $' };
  }
  if (is(node, 'SglQuoted') && node.Dollar && hasUnknownEscape(node.Value)) {
    return { pattern: "$'\\x'", explanation: 'It hides which file or text is meant. Write the characters themselves' };
  }
  if (is(node, 'Word') && endsBlock(node)) {
    return { pattern: '}', explanation: 'Some shells end a block here and run what follows. Put it in quotes' };
  }
  return undefined;
}

// Matches the safe forms of variables. In other forms, such as ${!name}, ${name[i]}, ${name:i} and ${name@P}, the shell
// evaluates the value of a variable. If the value contains `$(rm f)`, the shell runs `rm f`. The text after an
// operator, as in ${name:-text}, is checked separately.
const PLAIN_EXPANSION =
  /^\$(?:\w+|[@*#?$!-]|\{(?:#?\w+|[@*#?$!-]|#?\w+\[(?:\d+|[@*])\]|\w+:\d+(?::\d+)?|\w+(?::?[-+?]|[#%/^,]).*)\})$/s;

const PLAIN_ARITHMETIC = /^\$(?:\(\([\d\s()+*/%<>=!&|^~?:-]*\)\)|\[[\d\s()+*/%<>=!&|^~?:-]*\])$/;

/** Checks for an expansion that only sets a harmless variable to a plain text, such as `${X:=a}`. */
function assignsPlainText(expansion: string): boolean {
  const name = /^\$\{(\w+):?=[\w./][\w./-]*\}$/.exec(expansion)?.[1];
  return name !== undefined && !steersPrograms(name);
}

/**
 * Checks for a `}` without its `{`. In bash this is an ordinary argument, but in zsh it ends a block. So zsh runs
 * `rm f` in `{ ls } always { rm f; }`.
 */
function endsBlock(word: WordNode): boolean {
  const bare = word.Parts.map((part) => (is(part, 'Lit') ? part.Value.replace(/\\./gs, '') : '')).join('');
  let open = 0;
  for (const character of bare) {
    if (character === '{') open++;
    if (character === '}') open--;
    if (open < 0) return true;
  }
  return false;
}
