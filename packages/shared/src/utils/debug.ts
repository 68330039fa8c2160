// The pages import this module too. A page has no environment variables, so its debug log stays off.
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

/** Writes a line for developers if the debug log is on. */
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

/** Sends the log records to another function instead of standard error. The main process uses this for its own log. */
export function redirectLog(to: (record: LogRecord) => void): void {
  output = to;
}

function print({ level, scope, values }: LogRecord): void {
  const prefix = scope === undefined ? '' : `[${scope}] ${level.toUpperCase().padEnd(5)} `;
  const line = `${new Date().toISOString()} ${prefix}${values.map(asLogText).join(' ')}`;
  host.process?.stderr.write(`${line}\n`);
}

/**
 * Converts any value to text: an error to its stack, a record to JSON. Also handles records that contain themselves.
 */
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
