import { endProcessesWith } from '../../utils/index.ts';
import { runOf } from './environment.ts';
import { interceptFetch } from './intercept.ts';

// The process of the Claude runtime loads this first, so that the runtime finds our `fetch` in place of bun's.
globalThis.fetch = interceptFetch(globalThis.fetch, runOf(process.env));

// When the application has died, nobody reads the answers or allows a tool, and the runtime would ask the model on and on.
const application = process.ppid;
setInterval(() => {
  if (process.ppid === application) return;
  endProcessesWith(`ZORVA_RUN_ID=${process.env.ZORVA_RUN_ID}`);
  process.exit();
}, 1000).unref();
