export function log(line: string, ...values: unknown[]): void {
  console.log(`[Playground] ${line}`, ...values);
}

/** A callback that writes the line. One that ends in a colon is followed by the callback's arguments. */
export function logs(line: string): (...values: unknown[]) => void {
  return (...values) => log(line, ...(line.endsWith(':') ? values : []));
}
