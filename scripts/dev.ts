import { createServer } from 'vite';
import { appFolder } from '../apps/desktop/scripts/build.ts';
import { prepareApplication } from './prepare.ts';
import { requireDisplay, runApplication } from './run-application.ts';

requireDisplay();
await prepareApplication({ withPages: false });
const server = await createServer({ configFile: `${appFolder}/vite.config.ts` });
await server.listen();
process.exit(await runApplication({ DEV_SERVER_URL: server.resolvedUrls?.local[0] }));
