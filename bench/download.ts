import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { mkdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { promisify } from 'node:util';
import { addSource, startApi } from '@zorva-agent/shared/sources/test-sources';
import { bundleForNode } from '../apps/desktop/scripts/bundle.mjs';
import { atEnd, temporaryFolder } from './endings.ts';
import { percentile, takeTurns, type Figure } from './figures.ts';

const MEGABYTES = 200;
const TURNS = 5;
/** The program is written to a folder in the repository, so that it finds the installed packages. */
const PROGRAM = 'node_modules/.cache/bench-download/download.mjs';

/**
 * Downloads a large file through the tool of a REST source, and compares this with `fetch` that writes directly to a
 * file. Each download runs in its own process.
 */
export async function measureDownload(): Promise<Figure[]> {
  const megabyte = randomBytes(1024 * 1024);
  const api = await startApi((_, response) => {
    response.setHeader('content-type', 'application/zip');
    Readable.from(Array.from({ length: MEGABYTES }, () => megabyte)).pipe(response);
  });
  atEnd(api.close);
  const root = temporaryFolder();
  addSource(root, 'files', { api: { baseUrl: api.url, authType: 'none' } });
  await bundleForNode('bench/download-once.ts', PROGRAM);

  const memory = { ours: [] as number[], bare: [] as number[] };
  const download = (side: 'ours' | 'bare') => async () => {
    const folder = join(root, 'downloads');
    mkdirSync(folder);
    const { stdout } = await promisify(execFile)(process.execPath, [PROGRAM, side, root, api.url]);
    if (statSync(join(folder, 'large.zip')).size !== MEGABYTES * megabyte.length) throw new Error('Not all arrived');
    rmSync(folder, { recursive: true });
    const [time = Number.NaN, kilobytes = Number.NaN] = stdout.split(' ').map(Number);
    memory[side].push(kilobytes / 1024);
    return time;
  };
  const times = await takeTurns(TURNS, { ours: download('ours'), bare: download('bare') });
  const basis = `median of ${TURNS} downloads of ${MEGABYTES} MB`;
  return [
    { name: 'download, time', unit: 'ms', ...percentile(50, times), aim: 1.5, basis },
    { name: 'download, peak memory', unit: 'MB', ...percentile(50, memory), aim: 1.5, basis },
  ];
}
