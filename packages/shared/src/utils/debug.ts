// Used in pages too, where there is no environment and the log stays off.
interface Host {
  process?: { env: Record<string, string | undefined>; stderr: { write(text: string): unknown } };
  console: unknown;
}

const host: Host = globalThis;

let isOn = host.process?.env.ZORVA_DEBUG === '1';
let forward: ((line: string) => void) | undefined;

export interface ScopedLogger {
  debug(message: string, ...details: unknown[]): void;
  info(message: string, ...details: unknown[]): void;
  warn(message: string, ...details: unknown[]): void;
  error(message: string, ...details: unknown[]): void;
}

/** Writes a line for developers, when the debug log is on. */
export function debug(message: string, ...details: unknown[]): void {
  write('', message, details);
}

export function createLogger(scope: string): ScopedLogger {
  const at =
    (level: string) =>
    (message: string, ...details: unknown[]) =>
      write(`[${scope}] ${level.padEnd(5)} `, message, details);
  return { debug: at('DEBUG'), info: at('INFO'), warn: at('WARN'), error: at('ERROR') };
}

export function enableDebug(): void {
  isOn = true;
}

export function isDebugEnabled(): boolean {
  return isOn;
}

/** The main process has a log of its own, which gets these lines too. */
export function forwardDebugLines(to: (line: string) => void): void {
  forward = to;
}

function write(prefix: string, message: string, details: unknown[]): void {
  if (!isOn) return;
  const line = [`${new Date().toISOString()} ${prefix}${message}`, ...details.map(asText)].join(' ');
  forward?.(line);
  if (host.process) host.process.stderr.write(`${line}\n`);
  else console.log(line);
}

function asText(value: unknown): string {
  if (value instanceof Error) return value.stack ?? value.message;
  if (typeof value !== 'object') return String(value);
  try {
    return JSON.stringify(value);
  } catch {
    const seen = new Set<unknown>();
    return JSON.stringify(value, (_, inner: unknown) => {
      if (typeof inner === 'bigint') return String(inner);
      if (typeof inner !== 'object' || inner === null) return inner;
      if (seen.has(inner)) return '[Circular]';
      seen.add(inner);
      return inner;
    });
  }
}
