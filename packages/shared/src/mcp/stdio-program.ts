// These messages go to the calling program or the terminal, not to the log.
/* oxlint-disable no-console */
import { serveOnStdio, type ToolService } from './stdio-protocol.ts';

// Programs import this file directly, because the folder's index would load too much before they can answer.

/** A tool server that runs as its own process, for runtimes that cannot use tools of the main process. */
export interface StdioProgram {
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

/** Thrown to end the program with only this message, such as its usage or what is missing. */
export class StartRefusal extends Error {}

/** Time for running calls to end what they have started. */
const LAST_MOMENT_MS = 100;

/** Serves the tools on standard input and output, until they close or a signal arrives. */
export function runStdioProgram(program: StdioProgram): void {
  // Standard output is reserved for the protocol.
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
