export interface Line {
  /** Counted from 1, in the text as it was written. */
  number: number;
  text: string;
}

/** A pattern, and what a line that fits it does with the pattern's groups. `false` leaves the line to later forms. */
export type Form = [pattern: RegExp, read: (groups: string[], line: Line) => boolean | void];

/** What a line has opened and a later one must close. */
export interface Scope {
  line: Line;
  closer: RegExp;
  /** For a body with a syntax of its own. */
  forms?: Form[];
  onClose?: () => void;
}

const NAME_PART = String.raw`(?:(?!\.\.)[^\s\-:;,"'\x60<>()[\]{}|~]){1,100}`;
/** Of an actor, class or entity. It holds no other syntax, and its bounds keep the patterns around it quick. */
export const NAME = `${NAME_PART}(?:-${NAME_PART}){0,20}`;

/** A pattern for a whole statement. Its spaces stand for any white space. */
export function whole(template: TemplateStringsArray, ...parts: string[]): RegExp {
  return new RegExp(`^(?:${String.raw(template, ...parts).replaceAll(' ', String.raw`\s`)})$`, 'u');
}

export const skip = (pattern: RegExp): Form => [pattern, () => true];
export const ANY_LINE = /^(.*)$/;

/** The picture is true without these. They come last, because a box may be called "link" or "title". */
const SKIPPED = [
  whole`(?:linkStyle|click|links?|callback) ${NAME}(?:[\s:,].*)?`,
  whole`title(?::| (?![-=.<&~*|}]|o--)).*`,
  whole`autonumber(?: [\w\s]+)?`,
].map(skip);

/** For the kinds that have no colours. */
export const SKIPPED_STYLES = skip(whole`(?:style|classDef) ${NAME}[\s,].*|class ${NAME}(?:, ?${NAME})* ${NAME}`);
export const DIRECTION = /^direction\s(TD|TB|LR|BT|RL)$/i;
/** For the kinds that have neither colours nor a choice of direction. */
export const SKIPPED_LOOKS = [skip(DIRECTION), SKIPPED_STYLES];

export function prepareLines(text: string): Line[] {
  return text
    .split('\n')
    .map((line, index) => ({ number: index + 1, text: line.trim() }))
    .filter((line) => line.text && !line.text.startsWith('%%'));
}

/** Gives each line to the first form that takes it. Fails with the first one that none took or that stayed open. */
export function readLines(lines: Line[], forms: Form[], scopes: Scope[]): void {
  const allForms: Form[] = [
    skip(/^acc(?:Title|Descr)\s?(?::.*|\{.*\})$/),
    [/^accDescr\s?\{/, (_, line) => void scopes.push({ line, closer: /\}$/, forms: [skip(ANY_LINE)] })],
    ...forms,
    ...SKIPPED,
  ];
  const unread = lines.filter((line) => {
    const statement = statementOf(line.text);
    const scope = scopes.at(-1);
    if (scope?.closer.test(statement)) {
      scopes.pop()?.onClose?.();
      return false;
    }
    const isRead = ([pattern, read]: Form) => {
      const match = pattern.exec(statement);
      return (
        match &&
        read(
          Array.from(match.slice(1), (group) => group ?? ''),
          line,
        ) !== false
      );
    };
    return statement !== '' && !(scope?.forms ?? allForms).some(isRead);
  });

  const [first] = unread;
  const open = scopes[0]?.line;
  if (open && open.number < (first?.number ?? Infinity)) {
    throw new Error(`Line ${open.number} opens something that is never closed: ${open.text}`);
  }
  if (first) throw new Error(`Line ${first.number} is not understood: ${first.text}`);
}

/** Without a closing comment or semicolon, and with no two spaces in a row, over which patterns would backtrack. */
function statementOf(line: string): string {
  const text = withoutComment(line.replace(/\s{2,}/g, ' ')).trimEnd();
  const endsInCode = /[#&]\w+;$/.test(text) && !/^(?:style|classDef)\s/.test(text);
  return text.endsWith(';') && !endsInCode ? text.slice(0, -1).trimEnd() : text;
}

function withoutComment(text: string): string {
  // Inside quotes and brackets, the two signs belong to a label.
  for (const match of text.matchAll(/"[^"]*"|\[[^[\]]*\]|\([^()]*\)|(?<=[\s;])%%/g)) {
    if (match[0] === '%%') return text.slice(0, match.index);
  }
  return text;
}

/** A label as it is shown: without its quotes, and with real line breaks. */
export function normalizeBrTags(label: string): string {
  const text = label.trim();
  return (text.startsWith('"') && text.endsWith('"') ? text.slice(1, -1) : text)
    .replace(/<[bB][rR]\s*\/?>|\\n/g, '\n')
    .replace(/<\/?(?:sub|sup|small|mark)\s*>/gi, '');
}

/** The entry of a name, made at its first mention. */
export function mention<Key, Value>(entries: Map<Key, Value>, key: Key, create: () => Value): Value {
  const entry = entries.get(key) ?? create();
  entries.set(key, entry);
  return entry;
}
