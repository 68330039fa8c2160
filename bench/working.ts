import { setTimeout as sleep } from 'node:timers/promises';
import { openSession } from '../apps/desktop/e2e/conversation-helpers.ts';
import { startSample } from '../apps/desktop/e2e/sample-home.ts';
import { send } from '../apps/desktop/e2e/sending.ts';
import { atEnd } from './endings.ts';
import type { Figure } from './figures.ts';
import { processorLoad } from './processes.ts';

/** Waits this long, so that the agent's start and the hints in the message field are over. */
const CALMING_MS = 25_000;
const MEASURED_MS = 15_000;

/** Measures the processor load of the application while an agent works and no text arrives. */
export async function measureWorking(): Promise<Figure[]> {
  if (process.platform !== 'linux') {
    console.log('The load of a working session is measured on Linux only.');
    return [];
  }
  const starting = startSample({
    withSessions: false,
    prepare: ({ addSession }) => addSession({ id: 'busy', name: 'busy' }),
  });
  atEnd(async () => (await starting.catch(() => null))?.stop());
  const { application, provider } = await starting;
  const page = await application.onlyPage();
  await page.setViewportSize({ width: 1400, height: 900 });
  await openSession(page, 'busy');
  provider.use({ when: 'Work', reply: { hang: true } });
  await send(page, 'Work');
  await sleep(CALMING_MS);
  await page.locator('[data-processing]').waitFor();
  return [
    {
      name: 'load while a session works',
      unit: '%',
      ours: await processorLoad(Number(application.process.pid), MEASURED_MS),
      aim: 20,
      basis: `of one core, over ${MEASURED_MS / 1000} s, without a graphics card`,
    },
  ];
}
