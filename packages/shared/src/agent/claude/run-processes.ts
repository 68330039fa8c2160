import { findProcessesWith } from '../../utils/index.ts';

/**
 * Ends all processes that have the text in their environment. A command of the model may have left its parent, and the
 * process group too: what it inherited is all that tells where it comes from.
 */
export function endProcessesWith(variable: string): void {
  // What is being started in this moment shows in the next round. What cannot be ended stays.
  for (let round = 0; round < 20; round++) {
    const processes = findProcessesWith(variable);
    if (processes.length === 0) return;
    for (const { pid } of processes) end(pid);
  }
}

function end(pid: number): void {
  try {
    process.kill(pid, 'SIGKILL');
  } catch {
    // It has ended by itself.
  }
}
