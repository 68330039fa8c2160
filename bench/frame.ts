import { cpSync } from 'node:fs';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { startSample, type SampleHome } from '../apps/desktop/e2e/sample-home.ts';
import { atEnd } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const SESSIONS = 10_000;
const LABELS = 50;
const KINDS = 200;

/** Until count and row have changed, plus the work of the frame that paints them. Waiting for that frame is left out. */
const flagAndPaint = (id: string) => `(async () => {
  const count = document.querySelector('[data-row-id="nav:flagged"] [data-count]');
  const row = document.querySelector('[data-session-id="${id}"]');
  const [countBefore, rowBefore] = [count.textContent, row.innerHTML];
  const route = 'action/' + (countBefore === '0' ? 'flag' : 'unflag') + '-session/${id}';
  const changed = new Promise((resolve) => {
    const observer = new MutationObserver(() => {
      if (count.textContent === countBefore || row.innerHTML === rowBefore) return;
      observer.disconnect();
      resolve();
    });
    observer.observe(document.body, { subtree: true, childList: true, characterData: true });
  });
  const start = performance.now();
  window.dispatchEvent(new CustomEvent('zorva-agent-navigate', { detail: { route } }));
  await changed;
  const drawing = performance.now() - start;
  const painting = await new Promise((resolve) => requestAnimationFrame(() => {
    const frameStart = performance.now();
    const { port1, port2 } = new MessageChannel();
    port1.onmessage = () => resolve(performance.now() - frameStart);
    port2.postMessage(0);
  }));
  await new Promise((resolve) => setTimeout(resolve, 100)); // for the answer of the main process
  return drawing + painting;
})()`;

const filterAndSort = `(async () => {
  window.records ??= await appBridge.getSessions();
  const start = performance.now();
  records.filter((record) => !record.hidden && !record.isArchived).sort((a, b) => b.lastMessageAt - a.lastMessageAt);
  return performance.now() - start;
})()`;

/** What flagging a session costs a window with many sessions and labels, beside one filter and sort of the records. */
export async function measureFrame(): Promise<Figure[]> {
  const sample = await startSample({ withSessions: false, prepare: furnish });
  atEnd(() => sample.stop());
  const page = await sample.application.onlyPage();
  await page.locator('[data-row-id="nav:allSessions"]', { hasText: String(SESSIONS) }).waitFor({ timeout: 120_000 });
  await page.locator('[data-row-id="nav:labels"]').press('ArrowRight');
  await page.locator('[data-row-id="nav:label:label-49"]').waitFor();
  const id = await page.locator('[data-session-id]').nth(2).getAttribute('data-session-id');
  const times = await takeTurns(40, {
    ours: () => page.evaluate<number>(flagAndPaint(id ?? '')),
    bare: () => page.evaluate<number>(filterAndSort),
  });
  return [{ name: 'a flag among 10,000 sessions', unit: 'ms', ...percentile(50, times), basis: 'median of 40 times' }];
}

async function furnish({ workspace, write, addSession }: SampleHome): Promise<void> {
  const label = (number: number) => ({ id: `label-${number % LABELS}`, name: `Label ${number}` });
  const families = Array.from({ length: LABELS / 5 }, (_, family) => ({
    ...label(family * 5),
    children: [1, 2, 3, 4].map((child) => label(family * 5 + child)),
  }));
  write('labels/config.json', { version: 1, labels: families });
  for (let kind = 0; kind < KINDS; kind++) {
    const id = `session-${kind}`;
    await addSession({
      id,
      name: `Session ${kind}`,
      lastMessageAt: Date.now() - kind * 60_000,
      sessionStatus: ['todo', 'done', 'backlog'][kind % 3],
      labels: [label(kind).id, label(kind * 7 + 1).id],
    });
    const folder = getSessionPath(workspace.rootPath, id);
    for (let copy = 1; copy < SESSIONS / KINDS; copy++) cpSync(folder, `${folder}-${copy}`, { recursive: true });
  }
}
