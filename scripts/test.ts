import { spawnSync } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { relative } from 'node:path';
import type { JsonTestResults } from 'vitest/node';
import { prepareApplication } from './prepare.ts';
import { checkSources } from './check-sources.ts';

// `npm test` checks and tests everything; `npm test -- labels` only runs the test files whose path contains "labels".
const filters = process.argv.slice(2);

const reportFile = 'node_modules/.cache/test-report.json';
/** More is no accident. */
const MOST_REPEATED_FILES = 3;

const isClean = filters.length > 0 || (await checkSources());
await prepareApplication();
// Building the pages leaves this at "production", in which React cannot be tested.
process.env.NODE_ENV = 'test';
process.exit(runTests() && isClean ? 0 : 1);

/** Applications and agent runtimes that run side by side starve each other: a file that fails is heard once more, alone. */
function runTests(): boolean {
  rmSync(reportFile, { force: true });
  if (runVitest('--reporter=default', '--reporter=json', `--outputFile=${reportFile}`, ...filters)) return true;
  const failed = filters.length === 0 ? readFailedFiles() : [];
  if (failed.length === 0 || failed.length > MOST_REPEATED_FILES) return false;
  console.log(`\nFailed among the others, and run again alone:\n${failed.join('\n')}\n`);
  if (!runVitest('--no-file-parallelism', ...failed)) return false;
  console.log(`\nUNSTEADY: these pass only alone, which is a fault of theirs or of the code:\n${failed.join('\n')}`);
  return true;
}

function runVitest(...args: string[]): boolean {
  return (
    spawnSync(process.execPath, ['node_modules/vitest/vitest.mjs', 'run', ...args], { stdio: 'inherit' }).status === 0
  );
}

function readFailedFiles(): string[] {
  if (!existsSync(reportFile)) return [];
  const { testResults }: JsonTestResults = JSON.parse(readFileSync(reportFile, 'utf8'));
  return testResults.filter(({ status }) => status === 'failed').map(({ name }) => relative('.', name));
}
