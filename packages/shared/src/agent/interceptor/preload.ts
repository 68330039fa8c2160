import { endProcessesWith } from '../../utils/index.ts';
import { runOf } from './environment.ts';
import { interceptFetch } from './intercept.ts';

// The Claude runtime loads this file first and then uses this `fetch` instead of bun's.
globalThis.fetch = interceptFetch(globalThis.fetch, runOf(process.env));

// Ends the runtime after the application has died, because it would otherwise continue to send requests to the model.
const application = process.ppid;
setInterval(() => {
  if (process.ppid === application) return;
  endProcessesWith(`ZORVA_RUN_ID=${process.env.ZORVA_RUN_ID}`);
  process.exit();
}, 1000).unref();
