// The expression language of views. An expression is compiled to nested functions and never run as code. It can only
// read the fields of one record and call the given functions.

export type Expression = (record: object) => unknown;

interface Vocabulary {
  /** A record with every available field. An expression with any other field does not compile. */
  sample: object;
  functions: Record<string, (...values: unknown[]) => unknown>;
}

type Combine = (left: Expression, right: Expression) => Expression;

const TOKEN = /"(?:[^"\\]|\\.)*"|'(?:[^'\\]|\\.)*'|\d+(?:\.\d+)?|[A-Za-z_][\w.]*|[=!<>]=|&&|\|\||\S/gs;

const either: Combine = (left, right) => (record) => left(record) || right(record);
const both: Combine = (left, right) => (record) => left(record) && right(record);
const onValues =
  (apply: (a: unknown, b: unknown) => unknown): Combine =>
  (left, right) =>
  (record) =>
    apply(left(record), right(record));
const onNumbers = (apply: (a: number, b: number) => unknown) => onValues((a, b) => apply(asNumber(a), asNumber(b)));

/**
 * `not` binds less tightly than a comparison, and more tightly than `and`. `!` and a sign such as "-" apply only to the
 * value right after them.
 */
const NOT_STRENGTH = 3;
const SIGN_STRENGTH = 7;

const OPERATORS = new Map<string, [strength: number, combine: Combine]>([
  ['or', [1, either]],
  ['||', [1, either]],
  ['and', [2, both]],
  ['&&', [2, both]],
  ['==', [4, onValues((a, b) => a === b)]],
  ['!=', [4, onValues((a, b) => a !== b)]],
  ['<', [4, onNumbers((a, b) => a < b)]],
  ['<=', [4, onNumbers((a, b) => a <= b)]],
  ['>', [4, onNumbers((a, b) => a > b)]],
  ['>=', [4, onNumbers((a, b) => a >= b)]],
  ['+', [5, onNumbers((a, b) => a + b)]],
  ['-', [5, onNumbers((a, b) => a - b)]],
  ['*', [6, onNumbers((a, b) => a * b)]],
  ['/', [6, onNumbers((a, b) => a / b)]],
  ['%', [6, onNumbers((a, b) => a % b)]],
]);

/** Throws if the text is not a valid expression, or if it uses an unknown field or function. */
export function compileExpression(text: string, { sample, functions }: Vocabulary): Expression {
  const tokens: string[] = text.match(TOKEN) ?? [];
  const take = (token: string) => tokens[0] === token && tokens.shift() !== undefined;
  const unexpected = (token: string | undefined) => new Error(`Unexpected ${token ?? 'end'}`);

  /**
   * Parses a value and the operators after it. Stops before an operator whose strength is at most `floor`, because that
   * operator belongs to the surrounding expression.
   */
  function expression(floor = 0): Expression {
    let left = operand();
    for (;;) {
      const [strength, combine] = OPERATORS.get(tokens[0] ?? '') ?? [0];
      if (!combine || strength <= floor) return left;
      tokens.shift();
      left = combine(left, expression(strength));
    }
  }

  function operand(): Expression {
    const token = tokens.shift();
    if (token === undefined) throw unexpected(token);
    if (token === 'not' || token === '!') {
      const inner = expression(token === 'not' ? NOT_STRENGTH : SIGN_STRENGTH);
      return (record) => !inner(record);
    }
    if (token === '-') {
      const inner = expression(SIGN_STRENGTH);
      return (record) => -asNumber(inner(record));
    }
    if (token === '(') return closed(expression());
    if (token === 'true' || token === 'false') return constant(token === 'true');
    if (/^\d/.test(token)) return constant(Number(token));
    if (/^["']./s.test(token)) return constant(token.slice(1, -1).replace(/\\(.)/gs, '$1'));
    if (!/^\w/.test(token)) throw unexpected(token);
    return take('(') ? call(token) : field(token);
  }

  function closed<T>(inner: T): T {
    if (!take(')')) throw unexpected(tokens[0]);
    return inner;
  }

  function call(name: string): Expression {
    const run = Object.hasOwn(functions, name) && functions[name];
    if (!run) throw new Error(`Unknown function ${name}`);
    const values = tokens[0] === ')' ? [] : [expression()];
    while (take(',')) values.push(expression());
    return closed((record) => run(...values.map((value) => value(record))));
  }

  function field(name: string): Expression {
    const path = name.split('.');
    const read: Expression = (record) => path.reduce(ownField, record);
    if (read(sample) === undefined) throw new Error(`Unknown field ${name}`);
    return read;
  }

  const compiled = expression();
  if (tokens.length > 0) throw unexpected(tokens[0]);
  return compiled;
}

function constant(value: unknown): Expression {
  return () => value;
}

function ownField(owner: unknown, name: string): unknown {
  return typeof owner === 'object' && owner !== null && Object.hasOwn(owner, name)
    ? Reflect.get(owner, name)
    : undefined;
}

function asNumber(value: unknown): number {
  if (typeof value !== 'number') throw new TypeError(`Expected a number, not ${typeof value}`);
  return value;
}
