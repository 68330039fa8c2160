import { readdirSync, readFileSync } from 'node:fs';

// What Linux tells of running processes.

/** A process and all below it. */
export function processTree(pid: number): number[] {
  const children = readdirSync(`/proc/${pid}/task`).flatMap(
    (thread) => readFileSync(`/proc/${pid}/task/${thread}/children`, 'utf8').match(/\d+/g) ?? [],
  );
  return [pid, ...children.map(Number).flatMap(processTree)];
}

/** In MB. Pages of program files are left out: any other open browser shares them, and would make the figure smaller. */
export function memoryOf(pids: number[]): number {
  const sizes = pids.flatMap((pid) => [
    ...readFileSync(`/proc/${pid}/smaps_rollup`, 'utf8').matchAll(/^Pss_(?:Anon|Shmem): +(\d+) kB/gm),
  ]);
  return sum(sizes.map(([, size]) => Number(size) / 1000));
}

/** In ms, since they started. */
export function processorTimeOf(pids: number[]): number {
  // The program's name stands in brackets, and may hold spaces. A tick is 10 ms.
  const ticks = pids.flatMap((pid) => {
    const stat = readFileSync(`/proc/${pid}/stat`, 'utf8');
    return stat.slice(stat.lastIndexOf(')')).split(' ').slice(12, 14);
  });
  return 10 * sum(ticks.map(Number));
}

export const openFilesOf = (pid: number) => readdirSync(`/proc/${pid}/fd`).length;

const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
