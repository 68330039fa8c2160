import { parseArgs } from 'node:util';
import { openRoute } from '../apps/desktop/e2e/running-application.ts';
import { startSample } from '../apps/desktop/e2e/sample-home.ts';
import { prepareApplication } from './prepare.ts';

// `npm run look -- [route] [file] [--dark] [--size 800x600]` opens the route in the application, headless and with
// sample data, and saves a screenshot of the window.
const { positionals, values } = parseArgs({
  allowPositionals: true,
  options: { dark: { type: 'boolean' }, size: { type: 'string', default: '1400x900' } },
});
const [route = 'allSessions', file = 'look.png'] = positionals;
const [width = 0, height = 0] = values.size.split('x').map(Number);

await prepareApplication();
const sample = await startSample();
try {
  const page = await sample.application.onlyPage();
  page.on('pageerror', (error) => console.error('The page failed:', error));
  await page.setViewportSize({ width, height });
  await page.emulateMedia({ colorScheme: values.dark ? 'dark' : 'light' });
  await openRoute(page, route);
  await page.locator('#_loader').waitFor({ state: 'detached' });
  await page.waitForTimeout(2000); // Waits for parts that load only when they are needed, and for animations.
  await page.evaluate('document.fonts.ready');
  await page.screenshot({ path: file });
  console.log(`Wrote ${file}`);
} finally {
  await sample.stop();
}
process.exit();
