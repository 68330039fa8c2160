// This module writes to the console, because its messages are for the calling program or the terminal, not for the log.
/* oxlint-disable no-console */
import { serveOnStdio, type ToolService } from './stdio-protocol.ts';

// Tool programs import this file directly. The folder's index would load many more modules and delay the first answer.

/** A tool server that runs as its own process, for runtimes that cannot use tools of the main process. */
interface StdioProgram {
  /** Used in the message "<name> received SIGTERM, shutting down gracefully". */
  name: string;
  /** Used in the message "Unhandled promise rejection in <nameInSentence>:". */
  nameInSentence: string;
  /** The switches that take a value, including their dashes. */
  switches: readonly string[];
  /** Returns the tools to serve, and the line to print after the start. */
  start(switches: Partial<Record<string, string>>): {
    name: string;
    version: string;
    tools: ToolService;
    startedLine: string;
  };
}

/**
 * Thrown by `start` if the program cannot start, for example because a switch is missing. The program then prints only
 * this message and exits.
 */
export class StartRefusal extends Error {}

/** After `close`, running calls have this long to end what they have started. */
const LAST_MOMENT_MS = 100;

/** Serves the tools on standard input and output, until they close or a signal arrives. */
export function runStdioProgram(program: StdioProgram): void {
  // The protocol uses standard output, so messages go to standard error.
  console.log = console.info = console.debug = console.error;

  let close = () => {};
  const end = () => {
    close();
    setTimeout(() => process.exit(0), LAST_MOMENT_MS);
  };
  for (const signal of ['SIGTERM', 'SIGINT']) {
    process.on(signal, () => {
      console.error(`${program.name} received ${signal}, shutting down gracefully`);
      end();
    });
  }
  process.on('unhandledRejection', (reason) =>
    console.error(`Unhandled promise rejection in ${program.nameInSentence}:`, reason),
  );
  process.stdin.once('end', end);
  process.stdout.on('error', end);

  try {
    const { name, version, tools, startedLine } = program.start(readSwitches(process.argv.slice(2), program.switches));
    close = serveOnStdio({ name, version }, tools);
    console.error(startedLine);
  } catch (error) {
    if (error instanceof StartRefusal) console.error(error.message);
    else console.error('Fatal error:', error);
    process.exit(1);
  }
}

function readSwitches(args: string[], names: readonly string[]): Record<string, string> {
  const switches: Record<string, string> = {};
  for (let index = 0; index < args.length; index++) {
    const [name = '', value] = args.slice(index, index + 2);
    if (!names.includes(name) || !value) continue;
    switches[name] = value;
    index++;
  }
  return switches;
}
