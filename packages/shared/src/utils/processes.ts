import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync, readlinkSync } from 'node:fs';

export interface RunningProcess {
  pid: number;
  parent: number;
  commandLine: string;
}

/**
 * The other processes that have the text in the environment which they were started with. It is inherited, and so tells
 * where a process comes from when its parent has ended.
 */
export function findProcessesWith(variable: string): RunningProcess[] {
  return listProcessesWith(variable).filter(({ pid }) => pid !== process.pid);
}

/** On a busy system it takes a tenth of a second; from a network drive that is gone, it never ends. */
const PROGRAM_START_LIMIT_MS = 1000;

/** False also for one that has ended, and whose parent has not taken note of it. */
export function isProcessRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return process.platform !== 'linux' || readTexts(pid, 'cmdline').length > 0;
  } catch {
    return false;
  }
}

/**
 * Ends all processes that have the text in their environment. A command of the model may have left its parent, and the
 * process group too: what it inherited is all that tells where it comes from. The spared ones stay, with their children.
 */
export function endProcessesWith(variable: string, spared: ReadonlySet<number> = new Set()): void {
  // What is being started in this moment shows in the next round. What cannot be ended stays.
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
    // It has ended by itself.
  }
}

function listProcessesWith(variable: string): RunningProcess[] {
  if (process.platform === 'linux') {
    const pids = readdirSync('/proc').map(Number).filter(Boolean);
    return pids
      .filter((pid) => readTexts(pid, 'environ').includes(variable))
      .map((pid) => ({ pid, parent: readParent(pid), commandLine: readTexts(pid, 'cmdline').join(' ') }));
  }
  if (process.platform === 'win32') return []; // no process sees another's environment
  const list = execFileSync('ps', ['-axEww', '-o', 'pid=,ppid=,command='], { encoding: 'utf8', maxBuffer: Infinity });
  return list
    .split('\n')
    .filter((line) => `${line} `.includes(` ${variable} `))
    .map((line) => {
      const [, pid, parent, commandLine = ''] = /^\s*(\d+)\s+(\d+)\s+(.*)/.exec(line) ?? [];
      return { pid: Number(pid), parent: Number(parent), commandLine };
    });
}

/** None of a process that has ended, and of another user's. */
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
 * A process that replaces its program shows no texts until the new one has its own: on a busy system for a tenth of a
 * second. Fails for one that has ended.
 */
function isStartingProgram(pid: number, file: 'environ' | 'cmdline'): boolean {
  readlinkSync(`/proc/${pid}/exe`);
  const field = readFields(pid);
  // Where the texts begin and end. Where the program's code ends is written after them.
  const isEmpty = file === 'cmdline' ? field(48) === field(49) : field(50) === field(51);
  return field(27) === '0' || !isEmpty;
}

/** Fails for a process that has ended. */
function readFields(pid: number): (number: number) => string | undefined {
  // The first two fields are the number and, in parentheses, the name, which may have spaces.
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
