import { findIn, is, kindOf, type Node, type Script, type WordNode } from './syntax.ts';
import { steersPrograms } from './variables.ts';

/** A place at which the shell runs something, or may, while it works out a word. */
export interface HiddenCommand {
  /** The construct, as the model is shown it. */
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
  if (is(node, 'Word') && endsBlock(node)) {
    return { pattern: '}', explanation: 'Some shells end a block here and run what follows. Put it in quotes' };
  }
  return undefined;
}

// The other forms take a variable's value for a name, for arithmetic or for a prompt, and thereby run the `$(…)` that may
// stand in it: ${!name}, ${name[i]}, ${name:i}, ${name@P}. What follows an operator is looked at on its own.
const PLAIN_EXPANSION =
  /^\$(?:\w+|[@*#?$!-]|\{(?:#?\w+|[@*#?$!-]|#?\w+\[(?:\d+|[@*])\]|\w+:\d+(?::\d+)?|\w+(?::?[-+?]|[#%/^,]).*)\})$/s;

const PLAIN_ARITHMETIC = /^\$(?:\(\([\d\s()+*/%<>=!&|^~?:-]*\)\)|\[[\d\s()+*/%<>=!&|^~?:-]*\])$/;

/** `${NAME:=text}` */
function assignsPlainText(expansion: string): boolean {
  const name = /^\$\{(\w+):?=[\w./][\w./-]*\}$/.exec(expansion)?.[1];
  return name !== undefined && !steersPrograms(name);
}

/** Whether there is a `}` without its `{`. In zsh the second part of `{ ls } always { rm f; }` is a command. */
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
