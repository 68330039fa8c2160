import { createServer } from 'vite';
import { appFolder, buildApplication } from '../apps/desktop/scripts/build.ts';
import { installBrowserIfMissing } from './browser.ts';
import { requireDisplay, runApplication } from './run-application.ts';

requireDisplay();
installBrowserIfMissing();
await buildApplication({ withPages: false });
const server = await createServer({ configFile: `${appFolder}/vite.config.ts` });
await server.listen();
process.exit(await runApplication({ DEV_SERVER_URL: server.resolvedUrls?.local[0] }));
