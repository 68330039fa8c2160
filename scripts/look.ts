import { RunningApplication } from '../apps/desktop/e2e/running-application.ts';
import { prepareApplication } from './prepare.ts';

// npm run look -- [route] [file]: opens the route in the application, headless, and writes a picture of the window.
const [route, file = 'look.png'] = process.argv.slice(2);

await prepareApplication();
const application = await RunningApplication.start();
try {
  const [page] = await application.waitForPages(1);
  if (!page) throw new Error('The application opened no window');
  if (route) {
    const address = new URL(page.url());
    address.searchParams.set('route', route);
    await page.goto(address.href);
  }
  await page.locator('#_loader').waitFor({ state: 'detached' });
  await page.evaluate('document.fonts.ready');
  await page.screenshot({ path: file });
  console.log(`Wrote ${file}`);
} finally {
  await application.stop();
}
process.exit();
