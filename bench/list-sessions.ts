import { closeSync, openSync, readdirSync, readSync } from 'node:fs';
import { listSessions } from '@zorva-agent/shared/sessions';

// Lists a workspace's sessions, or only reads the starts of their files, as the first thing that its process does: so
// it is when the application starts. Prints how long it took, in milliseconds, or the memory then in use, in MB.
const [way, figure, workspace = ''] = process.argv.slice(2);
const start = performance.now();
if (way === 'ours') listSessions(workspace);
else readStartsOfFiles(`${workspace}/sessions`);
const time = performance.now() - start;
// Not the peak: a process inherits that figure from its parent.
console.log(figure === 'time' ? time : process.memoryUsage.rss() / 1e6);

function readStartsOfFiles(folder: string): void {
  const bytes = Buffer.alloc(8192);
  for (const id of readdirSync(folder)) {
    const file = openSync(`${folder}/${id}/session.jsonl`, 'r');
    readSync(file, bytes);
    closeSync(file);
  }
}
