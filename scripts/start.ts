import { buildApplication } from '../apps/desktop/scripts/build.ts';
import { installBrowserIfMissing } from './browser.ts';
import { requireDisplay, runApplication } from './run-application.ts';

requireDisplay();
installBrowserIfMissing();
await buildApplication();
process.exit(await runApplication());
