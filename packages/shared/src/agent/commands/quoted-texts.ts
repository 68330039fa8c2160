import { findIn, is, parse, type Node, type Script } from './syntax.ts';

/**
 * Replaces each `"$(cat <<'END' … END)"` by its text in quotes. Agents write the messages of their commits in this form.
 * Returns other lines unchanged, and also a line that cannot be parsed.
 *
 * The result is only for comparing commands, and must not run: characters that the shell would expand outside of quotes
 * are replaced by their wide forms, so that the text does not look like an expansion.
 */
export function withQuotedTexts(line: string): string {
  // The caller refuses a line with a carriage return, because the parser and the shell read it differently.
  if (!line.includes('$(cat <<') || line.includes('\r')) return line;
  const texts: { start: number; end: number; text: string }[] = [];
  try {
    const { statements, textOf } = parse(line);
    for (const statement of statements) {
      findIn(statement, (node) => {
        const text = is(node, 'DblQuoted') && !node.Dollar ? textIn(node.Parts, textOf) : undefined;
        if (text !== undefined) texts.push({ start: node.Pos().Offset(), end: node.End().Offset(), text });
      });
    }
  } catch {
    return line; // the caller refuses it
  }
  // The parser counts bytes.
  return texts
    .reduceRight((bytes, { start, end, text }) => {
      const quoted = Buffer.from(`'${text.replace(/[$`{}']/g, toWideForm)}'`);
      return Buffer.concat([bytes.subarray(0, start), quoted, bytes.subarray(end)]);
    }, Buffer.from(line))
    .toString();
}

/** Returns `＄` for `$`. Unicode contains all characters of ASCII a second time, in the same order. */
function toWideForm(character: string): string {
  return String.fromCharCode(character.charCodeAt(0) + 0xfee0);
}

/** Returns the text that `cat` prints, if these parts are only a call of `cat` with a quoted here-document. */
function textIn([part, ...others]: readonly Node[], textOf: Script['textOf']): string | undefined {
  const [statement, ...more] = part && is(part, 'CmdSubst') ? part.Stmts : [];
  if (!statement || others.length + more.length > 0 || !statement.Cmd) return undefined;
  const [document, ...redirections] = statement.Redirs;
  const isCat = is(statement.Cmd, 'CallExpr') && textOf(statement.Cmd) === 'cat' && !statement.Background;
  if (!isCat || !document?.Hdoc || redirections.length > 0) return undefined;
  const [delimiter] = document.Word.Parts;
  const isQuoted = document.Word.Parts.length === 1 && !!delimiter && is(delimiter, 'SglQuoted') && !delimiter.Dollar;
  if (!isQuoted) return undefined;
  const lines = textOf(document.Hdoc).split('\n').slice(0, -1); // the last one is the delimiter
  // In `$(…)`, bash ends the text at a line such as `END)` too, and runs what follows.
  return lines.some((each) => each.trimStart().startsWith(delimiter.Value)) ? undefined : lines.join('\n');
}
