import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

interface RunningProcess {
  pid: number;
  parent: number;
  commandLine: string;
}

/**
 * Returns the other processes that were started with this entry in their environment, such as `ZORVA_RUN_ID=a1b2`. Child
 * processes inherit the environment, so this finds them even after their parent has ended. Leaves out processes that also
 * have the entry `excluded`.
 */
export function findProcessesWith(variable: string, excluded?: string): RunningProcess[] {
  return listProcessesWith(variable, excluded).filter(({ pid }) => pid !== process.pid);
}

/**
 * How long `readTexts` waits for a process that is just starting its program. This takes a tenth of a second on a busy
 * system, but never ends if the program is on a disconnected network drive.
 */
const PROGRAM_START_LIMIT_MS = 1000;

/**
 * Checks whether the process is running. A process that has ended does not count, even if its parent has not read its
 * exit status yet.
 */
export function isProcessRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return process.platform !== 'linux' || readTexts(pid, 'cmdline').length > 0;
  } catch {
    return false;
  }
}

/**
 * Kills all processes that have this entry in their environment. Searching by parent or process group would not find
 * all of them, because a command of the model may have left both. `spared` processes and their children are not killed.
 */
export function endProcessesWith(variable: string, spared: ReadonlySet<number> = new Set()): void {
  // Searches several times, because a process may start another one during a search. The number of rounds is limited,
  // because some processes cannot be killed.
  for (let round = 0; round < 20; round++) {
    const processes = withoutFamilies(findProcessesWith(variable), spared);
    if (processes.length === 0) return;
    for (const { pid } of processes) end(pid);
  }
}

function withoutFamilies(processes: RunningProcess[], heads: ReadonlySet<number>): RunningProcess[] {
  const parents = new Map(processes.map(({ pid, parent }) => [pid, parent]));
  const isInFamily = (pid: number | undefined): boolean =>
    pid !== undefined && (heads.has(pid) || isInFamily(parents.get(pid)));
  return processes.filter(({ pid }) => !isInFamily(pid));
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // The process has already ended.
  }
}

function listProcessesWith(variable: string, excluded?: string): RunningProcess[] {
  const isWanted = (has: (entry: string) => boolean) => has(variable) && !(excluded && has(excluded));
  if (process.platform === 'linux') {
    const pids = readdirSync('/proc').map(Number).filter(Boolean);
    return pids
      .filter((pid) => {
        const entries = readTexts(pid, 'environ');
        return isWanted((entry) => entries.includes(entry));
      })
      .map((pid) => ({ pid, parent: readParent(pid), commandLine: readTexts(pid, 'cmdline').join(' ') }));
  }
  if (process.platform === 'win32') return []; // Windows does not show the environment of other processes.
  const list = execFileSync('ps', ['-axEww', '-o', 'pid=,ppid=,command='], { encoding: 'utf8', maxBuffer: Infinity });
  return list
    .split('\n')
    .filter((line) => isWanted((entry) => `${line} `.includes(` ${entry} `)))
    .flatMap((line) => {
      const [, pid, parent, commandLine = ''] = /^\s*(\d+)\s+(\d+)\s+(.*)/.exec(line) ?? [];
      return pid ? [{ pid: Number(pid), parent: Number(parent), commandLine }] : [];
    });
}

/** Returns an empty list if the process has ended or belongs to another user. */
function readTexts(pid: number, file: 'environ' | 'cmdline'): string[] {
  const limit = Date.now() + PROGRAM_START_LIMIT_MS;
  try {
    let content;
    do content = readFileSync(`/proc/${pid}/${file}`, 'utf8');
    while (!content && isStartingProgram(pid, file) && Date.now() < limit);
    return content.split('\0').slice(0, -1);
  } catch {
    return [];
  }
}

/**
 * Whether the process is just replacing its program with another. During this time, its command line and its
 * environment look empty, so the caller reads them again. Throws if the process has ended.
 */
function isStartingProgram(pid: number, file: 'environ' | 'cmdline'): boolean {
  readlinkSync(`/proc/${pid}/exe`);
  const field = readFields(pid);
  // Fields 48 to 51 are the start and end addresses of the arguments and of the environment. Field 27, the end address
  // of the program's code, is set after them. While field 27 is 0, the addresses are not complete.
  const isEmpty = file === 'cmdline' ? field(48) === field(49) : field(50) === field(51);
  return field(27) === '0' || !isEmpty;
}

/** Throws if the process has ended. */
function readFields(pid: number): (number: number) => string | undefined {
  // The first two fields are the process id and, in parentheses, the program's name, which may contain spaces. So this
  // splits the text after the name.
  const fields = readFileSync(`/proc/${pid}/stat`, 'utf8').split(') ').at(-1)?.split(' ') ?? [];
  return (number) => fields[number - 3];
}

function readParent(pid: number): number {
  try {
    return Number(readFields(pid)(4));
  } catch {
    return 0;
  }
}
