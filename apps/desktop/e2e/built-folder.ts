import { resolve } from 'node:path';

/** The folder of the built application. In tests, this is the copy that `scripts/build-for-tests.ts` has made. */
export const builtFolder = resolve(process.env.TOLVAN_TEST_BUILD ?? 'apps/desktop/dist');
