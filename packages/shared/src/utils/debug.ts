// Used in pages too, where there is no environment and the log stays off.
interface Host {
  process?: { env: Record<string, string | undefined>; stderr: { write(text: string): unknown } };
}

const host: Host = globalThis;

export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

export interface LogRecord {
  level: LogLevel;
  scope?: string;
  values: unknown[];
}

export type ScopedLogger = Record<LogLevel, (message: string, ...details: unknown[]) => void>;

let isOn = host.process?.env.ZORVA_DEBUG === '1';
let output: (record: LogRecord) => void = print;

/** Writes a line for developers, when the debug log is on. */
export function debug(...values: [message: string, ...details: unknown[]]): void {
  if (isOn) output({ level: 'info', values });
}

export function createLogger(scope: string): ScopedLogger {
  const at =
    (level: LogLevel) =>
    (...values: unknown[]) => {
      if (isOn) output({ level, scope, values });
    };
  return { debug: at('debug'), info: at('info'), warn: at('warn'), error: at('error') };
}

export function enableDebug(): void {
  isOn = true;
}

export function isDebugEnabled(): boolean {
  return isOn;
}

/** The main process has a log of its own, which gets the records in place of standard error. */
export function redirectLog(to: (record: LogRecord) => void): void {
  output = to;
}

function print({ level, scope, values }: LogRecord): void {
  const prefix = scope === undefined ? '' : `[${scope}] ${level.toUpperCase().padEnd(5)} `;
  const line = `${new Date().toISOString()} ${prefix}${values.map(asLogText).join(' ')}`;
  host.process?.stderr.write(`${line}\n`);
}

/** Any value as text: an error with its stack, a record as JSON, also one that contains itself. */
export function asLogText(value: unknown): string {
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
