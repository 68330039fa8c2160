type Argument = string | { text: string };

/** The arguments of a program, parsed as most programs do it. */
export interface Arguments<A extends Argument = string> {
  /**
   * The switches in their order. `-la` becomes the two switches `-l` and `-a`. `value` is empty for a switch without a
   * value. `isFullName` is false for a long switch that may be shortened.
   */
  switches: { name: string; value: string; isFullName: boolean }[];
  /** The arguments that are neither switches nor their values. */
  operands: A[];
}

/** Checks whether the program may read one of its switches as one of `names`, such as '-R --recursive'. */
export function hasSwitch({ switches }: Arguments, names: string): boolean {
  const means = (name: string) => names.split(' ').some((each) => mayMean(name, each));
  return switches.some(({ name, isFullName }) => (isFullName ? names.split(' ').includes(name) : means(name)));
}

/**
 * Checks whether a program may read the written word as the switch `name`. Programs accept the beginning of a long
 * switch, such as `--upload-pac`, and some accept `_` in place of `-`. So a beginning counts as every switch that it
 * could mean. In `withValue` are the short switches that take a value, so that `-ojson` is only `-o`.
 */
export function mayMean(written: string, name: string, withValue = ''): boolean {
  const given = written.replace(/=.*/s, '');
  if (given === name) return true;
  if (name.startsWith('--')) return given.length > 2 && name.startsWith(given.replaceAll('_', '-'));
  return name.length === 2 && name.startsWith('-') && shortSwitches(written, withValue).includes(name.slice(1));
}

/** Returns the letters `l` and `a` of `-la`. For `-k2,2`, returns only the `k` if `-k` has a value. */
export function shortSwitches(written: string, withValue: string | readonly string[]): string[] {
  const cluster = /^-([^-].*)$/s.exec(written)?.[1] ?? '';
  const end = [...cluster].findIndex((letter) => withValue.includes(`-${letter}`));
  return [...(end < 0 ? cluster : cluster.slice(0, end + 1))];
}

/**
 * Separates the switches from the other arguments. `withValue` lists the switches that take a value, such as `-e` in
 * `grep -e text`. Also recognizes shortened long switches, such as `--reg` for `--regexp`.
 */
export function readArguments<A extends Argument>(args: readonly A[], withValue: readonly string[] = []): Arguments<A> {
  const result: Arguments<A> = { switches: [], operands: [] };
  const rest = [...args];
  const next = () => textOf(rest.shift() ?? '');
  for (let arg = rest.shift(); arg !== undefined; arg = rest.shift()) {
    const text = textOf(arg);
    if (text === '--') return { ...result, operands: [...result.operands, ...rest] };
    const [, written, value] = /^(--[^=]+)(?:=(.*))?$/s.exec(text) ?? [];
    if (written !== undefined) {
      const full = withValue.find((name) => name === written) ?? withValue.find((name) => name.startsWith(written));
      result.switches.push({
        name: full ?? written,
        value: value ?? (full ? next() : ''),
        isFullName: full !== undefined,
      });
    } else if (/^-./s.test(text)) {
      const names = shortSwitches(text, withValue).map((letter) => `-${letter}`);
      const valueOf = (name: string) => (withValue.includes(name) ? text.slice(names.length + 1) || next() : '');
      result.switches.push(...names.map((name) => ({ name, value: valueOf(name), isFullName: true })));
    } else {
      result.operands.push(arg);
    }
  }
  return result;
}

function textOf(arg: Argument): string {
  return typeof arg === 'string' ? arg : arg.text;
}
