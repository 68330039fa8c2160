/** The arguments of a program, parsed as most programs do it. */
export interface Arguments {
  /**
   * The switches in their order. `-la` becomes the two switches `-l` and `-a`. `value` is empty for a switch without a
   * value.
   */
  switches: { name: string; value: string }[];
  operands: string[];
}

/**
 * Separates the switches from the other arguments. `withValue` lists the switches that take a value, such as `-e` in
 * `grep -e text`. Also recognizes shortened long switches, such as `--reg` for `--regexp`.
 */
export function readArguments(args: readonly string[], withValue: readonly string[] = []): Arguments {
  const result: Arguments = { switches: [], operands: [] };
  const rest = [...args];
  for (let arg = rest.shift(); arg !== undefined; arg = rest.shift()) {
    if (arg === '--') return { ...result, operands: [...result.operands, ...rest] };
    const [, written, value] = /^(--[^=]+)(?:=(.*))?$/s.exec(arg) ?? [];
    if (written !== undefined) {
      const full = withValue.find((name) => name === written) ?? withValue.find((name) => name.startsWith(written));
      result.switches.push({ name: full ?? written, value: value ?? ((full && rest.shift()) || '') });
    } else if (/^-./s.test(arg)) {
      const end = [...arg].findIndex((letter, index) => index > 0 && withValue.includes(`-${letter}`));
      const letters = end < 0 ? arg.slice(1) : arg.slice(1, end);
      result.switches.push(...[...letters].map((letter) => ({ name: `-${letter}`, value: '' })));
      if (end > 0) result.switches.push({ name: `-${arg[end]}`, value: arg.slice(end + 1) || (rest.shift() ?? '') });
    } else {
      result.operands.push(arg);
    }
  }
  return result;
}
