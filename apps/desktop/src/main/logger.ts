import { closeSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import {
  asLogText,
  beginningWithoutSecrets,
  createLogger,
  enableDebug,
  redirectLog,
  type LogRecord,
} from '@zorva-agent/shared/utils';
import { application } from './application.ts';

const FILE_LIMIT = 5 * 1024 * 1024;
/** The greatest length of a logged value. Longer values are cut off, so that every record fits into the log file. */
const VALUE_LIMIT = 100_000;

const logFile = join(CONFIG_DIR, 'logs', 'main.log');

/** If false, nothing is logged. */
export const isDebugMode = !application.isPackaged || process.argv.includes('--debug');

export const mainLog = createLogger('main');

export function getLogFilePath(): string | undefined {
  return isDebugMode ? logFile : undefined;
}

/** Sends everything that the loggers and `console` write to one log. */
export function startLogging(): void {
  // Writing to these streams fails when no terminal reads them any more. Without a listener, the error would be logged,
  // and this would cause the next error.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => {});
  const file = new LogFile(logFile);
  const write = isDebugMode ? (record: LogRecord) => writeRecord(record, file) : () => {};
  redirectLog(write);
  const levels = { debug: 'debug', log: 'info', info: 'info', warn: 'warn', error: 'error' } as const;
  for (const [method, level] of Object.entries(levels)) {
    Object.assign(console, { [method]: (...values: unknown[]) => write({ level, values }) });
  }
  // The runtimes log whole conversations if this variable is "1". So it is set only if a developer has asked for it and
  // runs the application from its source code.
  process.env.ZORVA_LOG_REQUESTS = !application.isPackaged && process.env.ZORVA_DEBUG === '1' ? '1' : '0';
  if (!isDebugMode) return;
  process.env.ZORVA_DEBUG = '1'; // for the programs that this one starts
  enableDebug();
}

/** Formats a record for the terminal and for the log file. Removes texts that look like a secret. */
export function formatRecord({ level, scope, values }: LogRecord, time: Date): { line: string; json: string } {
  const timestamp = time.toISOString();
  const texts = values.map((value) => beginningWithoutSecrets(asLogText(value), VALUE_LIMIT));
  const line = [timestamp, level.toUpperCase().padEnd(5), scope ? `[${scope}]` : '', ...texts].join(' ');
  const message = texts.map((text, at) => (typeof values[at] === 'string' ? text : parseOrKeep(text)));
  return { line, json: JSON.stringify({ timestamp, level, scope, message }) };
}

/** A log file with a limited size. When it is full, it is renamed and a new one begins. Only one renamed file is kept. */
export class LogFile {
  readonly #path: string;
  readonly #limit: number;
  #descriptor: number | undefined;
  #size = 0;

  constructor(path: string, limit = FILE_LIMIT) {
    this.#path = path;
    this.#limit = limit;
  }

  append(line: string): void {
    const bytes = Buffer.from(`${line}\n`);
    let descriptor = this.#open();
    if (this.#size + bytes.length > this.#limit) {
      closeSync(descriptor);
      this.#descriptor = undefined;
      renameSync(this.#path, this.#path.replace(/\.log$/, '.old.log'));
      descriptor = this.#open();
    }
    this.#size += writeSync(descriptor, bytes);
  }

  #open(): number {
    if (this.#descriptor !== undefined) return this.#descriptor;
    mkdirSync(dirname(this.#path), { recursive: true, mode: 0o700 });
    this.#descriptor = openSync(this.#path, 'a', 0o600);
    this.#size = fstatSync(this.#descriptor).size;
    return this.#descriptor;
  }
}

function writeRecord(record: LogRecord, file: LogFile): void {
  try {
    const { line, json } = formatRecord(record, new Date());
    const stream = record.level === 'warn' || record.level === 'error' ? process.stderr : process.stdout;
    if (stream.writable) stream.write(`${line}\n`);
    file.append(json);
  } catch {
    // Ignores the failure, because there is no other place to report it.
  }
}

function parseOrKeep(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return text; // not JSON, such as an error's stack or a value that was cut off
  }
}
