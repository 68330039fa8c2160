import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { listSessions } from '@zorva-agent/shared/sessions';

// Lists a workspace's sessions. For comparison, it can also read only the beginning of each session's file. Runs in its
// own process, so that nothing is loaded before, as at the start of the application. Prints either the time in
// milliseconds or the memory use in MB.
const [way, figure, workspace = ''] = process.argv.slice(2);
const start = performance.now();
if (way === 'ours') listSessions(workspace);
else readStartsOfFiles(`${workspace}/sessions`);
const time = performance.now() - start;
// Uses the current memory, because the peak value includes the memory of the parent process.
console.log(figure === 'time' ? time : process.memoryUsage.rss() / 1e6);

function readStartsOfFiles(folder: string): void {
  const bytes = Buffer.alloc(8192);
  for (const id of readdirSync(folder)) {
    const file = openSync(`${folder}/${id}/session.jsonl`, 'r');
    readSync(file, bytes);
    closeSync(file);
  }
}
