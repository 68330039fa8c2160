import { createWriteStream } from 'node:fs';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';

// Runs one download, through the tool of a source or with `fetch`. Prints its time in milliseconds and the highest
// memory use of this process in kilobytes.

const [side, root = '', url = ''] = process.argv.slice(2);
const download = side === 'ours' ? await prepareTool() : fetchIntoFile;
// Measures the memory again and again. `maxRSS` cannot be used, because it includes a value that the process inherits
// from its parent.
let peak = 0;
const sample = () => (peak = Math.max(peak, process.memoryUsage.rss()));
setInterval(sample, 5).unref();
const start = performance.now();
await download();
console.log(`${performance.now() - start} ${sample() / 1024}`);

async function fetchIntoFile(): Promise<void> {
  const { body } = await fetch(`${url}/large.zip`);
  await pipeline(body ?? [], createWriteStream(join(root, 'downloads', 'large.zip')));
}

async function prepareTool(): Promise<() => unknown> {
  const { loadSource } = await import('@zorva-agent/shared/sources');
  const { createApiTool } = await import('@zorva-agent/shared/source-servers/api');
  const source = loadSource(root, 'files');
  if (!source) throw new Error('The source is missing');
  const tool = createApiTool(source);
  return () => tool.run({ sessionPath: root }, { method: 'GET', path: '/large.zip' }, new AbortController().signal);
}
