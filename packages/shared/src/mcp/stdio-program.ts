// What these lines say goes to the peer or the terminal, and not to the log.
/* oxlint-disable no-console */
import { serveOnStdio, type ToolService } from './stdio-protocol.ts';

// A door of its own: behind that of the folder lies more than a program should load before it answers.

/** A tool server as a program of its own, for the runtimes that take no tools from the main process. */
export interface StdioProgram {
  /** "<name> received SIGTERM, shutting down gracefully" */
  name: string;
  /** "Unhandled promise rejection in <nameInSentence>:" */
  nameInSentence: string;
  /** Those that take a value, with their dashes. */
  switches: readonly string[];
  /** Says what to serve, and the line that tells of the start. */
  start(switches: Partial<Record<string, string>>): {
    name: string;
    version: string;
    tools: ToolService;
    startedLine: string;
  };
}

/** Ends the program with this line alone: how to call it, or what it lacks. */
export class StartRefusal extends Error {}

/** For what the running calls have started to end with them. */
const LAST_MOMENT_MS = 100;

/** Serves on the standard streams, until they close or a signal comes. */
export function runStdioProgram(program: StdioProgram): void {
  // The standard output is the protocol's.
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
