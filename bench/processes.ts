import { readdirSync, readFileSync } from 'node:fs';
import { setTimeout as sleep } from 'node:timers/promises';

// Reads facts about running processes from Linux.

/** Returns the ids of a process and of all its descendants. */
export function processTree(pid: number): number[] {
  const children = readdirSync(`/proc/${pid}/task`).flatMap(
    (thread) => readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8').match(/\d+/g) ?? [],
  );
  return [pid, ...children.map(Number).flatMap(processTree)];
}

/**
 * Returns the memory in MB, without the memory of program files. Other open browsers can share that memory, so the
 * result would depend on which browsers are open.
 */
export function memoryOf(pids: number[]): number {
  const sizes = pids.flatMap((pid) => [
    ...readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').matchAll(/^Pss_(?:Anon|Shmem): +(\d+) kB/gm),
  ]);
  return sum(sizes.map(([, size]) => Number(size) / 1000));
}

/** Returns the processor time in ms since the processes started. */
function processorTimeOf(pids: number[]): number {
  // The first fields are the process id and the program's name in parentheses. The name may contain spaces, so only the
  // text after it is split into fields. The times are counted in ticks of 10 ms.
  const ticks = pids.flatMap((pid) => {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return stat.slice(stat.lastIndexOf(')')).split(' ').slice(12, 14);
  });
  return 10 * sum(ticks.map(Number));
}

/** Measures the load of a process and its descendants for this time. Returns it in percent of one core. */
export async function processorLoad(pid: number, ms: number): Promise<number> {
  const before = processorTimeOf(processTree(pid));
  await sleep(ms);
  return (100 * (processorTimeOf(processTree(pid)) - before)) / ms;
}

export const openFilesOf = (pid: number) => readdirSync(`/proc/${pid}/fd`).length;

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
