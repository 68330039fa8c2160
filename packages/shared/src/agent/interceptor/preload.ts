import { runOf } from './environment.ts';
import { interceptFetch } from './intercept.ts';

// The process of the Claude runtime loads this first, so that the runtime finds our `fetch` in place of bun's.
globalThis.fetch = interceptFetch(globalThis.fetch, runOf(process.env));
