import { findIn, is, kindOf, type Node, type Script, type WordNode } from './syntax.ts';
import { steersPrograms } from './variables.ts';

/** A place at which the shell runs something, or may, while it works out a word. */
export interface HiddenCommand {
  /** The construct, as the model is shown it. */
  pattern: string;
  explanation: string;
}

export function findHiddenCommand(node: Node, textOf: Script['textOf']): HiddenCommand | undefined {
  return findIn(node, (inner) => {
    const text = textOf(inner);
    const found = (what: string) => `${what} (found in: ${textOf(node)})`;
    switch (kindOf(inner)) {
      case 'CmdSubst':
        return { pattern: '$()', explanation: found('Command substitution $(...) executes embedded commands') };
      case 'ProcSubst':
        return { pattern: '<() or >()', explanation: found('Process substitution executes commands') };
      case 'ParamExp':
        if (PLAIN_EXPANSION.test(text) || assignsPlainText(text)) return undefined;
        return {
          pattern: '${...}',
          explanation: found('This form of a variable can run what stands in it. Use $NAME or ${NAME} alone'),
        };
      case 'ArithmExp':
        if (PLAIN_ARITHMETIC.test(text)) return undefined;
        return { pattern: '$((...))', explanation: found('Names in arithmetic can run commands. Use numbers alone') };
      case 'ExtGlob':
        return { pattern: '*(...)', explanation: found('Some shells run code in such a pattern. Use * and ? alone') };
    }
    if (is(inner, 'DblQuoted') && inner.Dollar) {
      return { pattern: '$"..."', explanation: found('The translation of a text can run commands') };
    }
    if (is(inner, 'Word') && endsBlock(inner)) {
      return {
        pattern: '}',
        explanation: found('Some shells end a block here and run what follows. Put it in quotes'),
      };
    }
    return undefined;
  });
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

// Everything else evaluates a variable's value as a name, as arithmetic or as a prompt, and thereby runs the `$(…)` that
// may stand in it: ${!name}, ${name[i]}, ${name:i}, ${name@P}. What follows an operator is looked at on its own.
const PLAIN_EXPANSION =
  /^\$(?:\w+|[@*#?$!-]|\{(?:#?\w+|[@*#?$!-]|#?\w+\[(?:\d+|[@*])\]|\w+:\d+(?::\d+)?|\w+(?::?[-+?]|[#%/^,]).*)\})$/s;

const PLAIN_ARITHMETIC = /^\$(?:\(\([\d\s()+*/%<>=!&|^~?:-]*\)\)|\[[\d\s()+*/%<>=!&|^~?:-]*\])$/;

/** `${NAME:=text}` */
function assignsPlainText(expansion: string): boolean {
  const name = /^\$\{(\w+):?=[\w./][\w./-]*\}$/.exec(expansion)?.[1];
  return name !== undefined && !steersPrograms(name);
}
