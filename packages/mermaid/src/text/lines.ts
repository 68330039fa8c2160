export interface Line {
  /** Counted from 1, in the original text. */
  number: number;
  text: string;
}

/**
 * Reads the lines that match the pattern. The function receives the pattern's groups. If it returns `false`, the next
 * readers are tried.
 */
export type LineReader = [pattern: RegExp, read: (groups: string[], line: Line) => boolean | void];

/** A block that a line has opened and a later line must close. */
export interface Scope {
  line: Line;
  closer: RegExp;
  /** The readers for the lines of this block. If absent, the readers of the whole diagram are used. */
  readers?: LineReader[];
  onClose?: () => void;
}

const NAME_PART = String.raw`(?:(?!\.\.)[^\s\-:;,"'\x60<>()[\]{}|~]){1,100}`;
/**
 * The name of an actor, class or entity. It contains no sign that has a meaning in diagrams, such as ":" or "<". Its
 * length is limited, because the patterns would be slow for a very long name.
 */
export const NAME = `${NAME_PART}(?:-${NAME_PART}){0,20}`;

/** Creates a pattern for a whole statement. A space in the template matches any white space. */
export function whole(template: TemplateStringsArray, ...parts: string[]): RegExp {
  return new RegExp(`^(?:${String.raw(template, ...parts).replaceAll(' ', String.raw`\s`)})$`, 'u');
}

export const skip = (pattern: RegExp): LineReader => [pattern, () => true];
export const ANY_LINE = /^(.*)$/;

/**
 * Statements that are skipped, because the diagram is correct without them. They are tried last, because a box may have
 * the name "link" or "title".
 */
const SKIPPED = [
  whole`(?:linkStyle|click|links?|callback) ${NAME}(?:[\s:,].*)?`,
  whole`title(?::| (?![-=.<&~*|}]|o--)).*`,
  whole`autonumber(?: [\w\s]+)?`,
].map(skip);

/**
 * Skips statements that set colours, such as `style a fill:#f00`. Used for the kinds of diagrams in which boxes have no
 * colours of their own.
 */
export const SKIPPED_STYLES = skip(whole`(?:style|classDef) ${NAME}[\s,].*|class ${NAME}(?:, ?${NAME})* ${NAME}`);
export const DIRECTION = /^direction\s(TD|TB|LR|BT|RL)$/i;
/** Skips statements that set colours or a direction. Used for the kinds of diagrams that support neither. */
export const SKIPPED_LOOKS = [skip(DIRECTION), SKIPPED_STYLES];

export function prepareLines(text: string): Line[] {
  return text
    .split('\n')
    .map((line, index) => ({ number: index + 1, text: line.trim() }))
    .filter((line) => line.text && !line.text.startsWith('%%'));
}

/**
 * Passes each line to the first reader that accepts it. Throws if no reader accepts a line, or if a line opens a block
 * that is never closed.
 */
export function readLines(lines: Line[], readers: LineReader[], scopes: Scope[]): void {
  const allReaders: LineReader[] = [
    skip(/^acc(?:Title|Descr)\s?(?::.*|\{.*\})$/),
    [/^accDescr\s?\{/, (_, line) => void scopes.push({ line, closer: /\}$/, readers: [skip(ANY_LINE)] })],
    ...readers,
    ...SKIPPED,
  ];
  const unread = lines.filter((line) => {
    const statement = statementOf(line.text);
    const scope = scopes.at(-1);
    if (scope?.closer.test(statement)) {
      scopes.pop()?.onClose?.();
      return false;
    }
    const isRead = ([pattern, read]: LineReader) => {
      const match = pattern.exec(statement);
      return (
        match &&
        read(
          Array.from(match.slice(1), (group) => group ?? ''),
          line,
        ) !== false
      );
    };
    return statement !== '' && !(scope?.readers ?? allReaders).some(isRead);
  });

  const [first] = unread;
  const open = scopes[0]?.line;
  if (open && open.number < (first?.number ?? Infinity)) {
    throw new Error(`Line ${open.number} opens something that is never closed: ${open.text}`);
  }
  if (first) throw new Error(`Line ${first.number} is not understood: ${first.text}`);
}

/**
 * Removes a comment and a semicolon at the end. It also removes repeated spaces, because they would slow down the
 * patterns.
 */
function statementOf(line: string): string {
  const text = withoutComment(line.replace(/\s{2,}/g, ' ')).trimEnd();
  const endsInCode = /[#&]\w+;$/.test(text) && !/^(?:style|classDef)\s/.test(text);
  return text.endsWith(';') && !endsInCode ? text.slice(0, -1).trimEnd() : text;
}

function withoutComment(text: string): string {
  // Inside quotes and brackets, "%%" is part of a label.
  for (const match of text.matchAll(/"[^"]*"|\[[^[\]]*\]|\([^()]*\)|(?<=[\s;])%%/g)) {
    if (match[0] === '%%') return text.slice(0, match.index);
  }
  return text;
}

/** Returns a label as it is shown, without its quotes and with real line breaks. */
export function normalizeBrTags(label: string): string {
  const text = label.trim();
  return (text.startsWith('"') && text.endsWith('"') ? text.slice(1, -1) : text)
    .replace(/<[bB][rR]\s*\/?>|\\n/g, '\n')
    .replace(/<\/?(?:sub|sup|small|mark)\s*>/gi, '');
}

export function getOrCreate<Key, Value>(entries: Map<Key, Value>, key: Key, create: () => Value): Value {
  const entry = entries.get(key) ?? create();
  entries.set(key, entry);
  return entry;
}
