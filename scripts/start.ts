import { prepareApplication } from './prepare.ts';
import { requireDisplay, runApplication } from './run-application.ts';

requireDisplay();
await prepareApplication();
process.exit(await runApplication());
