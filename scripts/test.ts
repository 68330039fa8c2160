import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { checkSources } from './check-sources.ts';

// `npm test` checks and tests everything. `npm test -- labels` runs only the test files whose path contains "labels".
const filters = process.argv.slice(2);

const tests = spawn(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...filters], { stdio: 'inherit' });
const ended = once(tests, 'exit');
const isClean = filters.length > 0 || (await checkSources());
const [exitCode] = await ended;
if (!isClean) console.log('The checks of the sources have failed. `npm run check` shows their errors again.');
process.exit(exitCode === 0 && isClean ? 0 : 1);
