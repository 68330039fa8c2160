import { spawnSync } from 'node:child_process';
import { prepareApplication } from './prepare.ts';
import { checkSources } from './check-sources.ts';

// `npm test` checks and tests everything. `npm test -- labels` runs only the test files whose path contains "labels".
const filters = process.argv.slice(2);

const isClean = filters.length > 0 || (await checkSources());
await prepareApplication();
// Building the pages has set NODE_ENV to "production". React can be tested only in its development version, so this
// changes NODE_ENV.
process.env.NODE_ENV = 'test';
const tests = spawnSync(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...filters], { stdio: 'inherit' });
process.exit(tests.status === 0 && isClean ? 0 : 1);
