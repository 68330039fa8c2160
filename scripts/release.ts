import { resolve } from 'node:path';
import { loadEnvironment, parseOptions, USAGE } from '../apps/desktop/scripts/packaging/options.ts';
import { makeRelease } from '../apps/desktop/scripts/packaging/release.ts';
import { Refusal } from '../apps/desktop/scripts/packaging/steps.ts';

// `npm run release -- [platform] [arch] [options]` creates a release.
try {
  const options = parseOptions(process.argv.slice(2));
  if (options) await makeRelease(options, loadEnvironment(resolve('.env')));
  else console.log(USAGE);
} catch (error) {
  if (!(error instanceof Refusal)) throw error;
  console.error(error.message);
  process.exit(1);
}
