export function log(line: string, ...values: unknown[]): void {
  console.log(`[Playground] ${line}`, ...values);
}

/** Returns a callback that logs the line. If the line ends with a colon, the callback also logs its arguments. */
export function logs(line: string): (...values: unknown[]) => void {
  return (...values) => log(line, ...(line.endsWith(':') ? values : []));
}
