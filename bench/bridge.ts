/*
 * Times many small calls and one large transfer over two connections that share an interface, so
 * the same measuring code serves both. Each connection is opened completely before any timing
 * begins. On our side a script in the page makes the calls and Node notes their arrivals, while on
 * the plain side Node sends and the page echoes.
 */
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Shell } from '@zorva-agent/shell';
import { appFolder } from '../apps/desktop/scripts/build.ts';
import { startBareBrowser } from './bare-browser.ts';
import { atEnd, temporaryFolder } from './endings.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

/** A connection between Node and a page. All times are in milliseconds. */
interface Connection {
  /** Makes this many calls one after the other, and returns the time of each. */
  callRepeatedly(count: number): Promise<number[]>;
  /** Returns the time until the bytes have arrived in the page and come back. */
  sendBackAndForth(bytes: Uint8Array): Promise<number>;
}

/** Compares the desktop shell's bridge with a plain WebSocket. */
export async function measureBridge(): Promise<Figure[]> {
  const ours = await openBridge();
  const bare = await openPlainSocket();
  // Ten turns of 1,000 calls make the 10,000 calls that the basis texts below name, so change
  // these numbers together.
  const calls = await takeTurns(10, {
    ours: () => ours.callRepeatedly(1000),
    bare: () => bare.callRepeatedly(1000),
  });
  const bytes = new Uint8Array(50_000_000);
  const transfers = await takeTurns(5, {
    ours: () => ours.sendBackAndForth(bytes),
    bare: () => bare.sendBackAndForth(bytes),
  });
  return [
    { name: 'bridge round trip', unit: 'ms', ...percentile(50, calls), basis: 'median of 10,000 calls' },
    { name: 'slow bridge round trip', unit: 'ms', ...percentile(99, calls), basis: '99th percentile of 10,000 calls' },
    { name: '50 MB to a page and back', unit: 'ms', ...percentile(50, transfers), basis: 'median of 5 times' },
  ];
}

/**
 * Runs in the page after the script that is listed before it in `pageScripts`. It tells 'open'
 * last, when both of its handlers are registered, so nothing that Node sends afterwards is missed.
 */
const bridgeScript = `
  link.hear('call', async (count) => {
    for (let i = 0; i < count; i++) await link.call('called');
    link.tell('done');
  });
  link.hear('bytes', (bytes) => link.tell('bytes', bytes));
  link.tell('open');
`;

async function openBridge(): Promise<Connection> {
  const folder = temporaryFolder();
  const scriptFile = join(folder, 'bridge.js');
  writeFileSync(scriptFile, bridgeScript);
  writeFileSync(join(folder, 'index.html'), '<!doctype html><title>Benchmark</title><h1>Benchmark</h1>');
  const shell = new Shell({
    id: 'benchmark',
    name: 'Benchmark',
    dataDir: join(folder, 'data'),
    pagesDir: folder,
    pageScripts: [`${appFolder}/dist/page-link.js`, scriptFile],
    headless: true,
  });
  atEnd(() => shell.dispose());
  await shell.start();

  // Resolves at the next message on the channel and ignores its content. Create the promise before
  // the step that causes the message, or the message may arrive while nobody listens.
  const nextMessage = (channel: string) => new Promise<void>((resolve) => shell.answer(channel, () => resolve()));
  const isOpen = nextMessage('open');
  const { page } = shell.open({ page: 'index.html' });
  await isOpen;
  return {
    async callRepeatedly(count) {
      // Measures in Node, because a page's clock is too coarse. The time between two arrivals is the duration of one
      // call.
      const times: number[] = [];
      // No call precedes the first arrival, so its time comes out as NaN. For a count of 1,000 the
      // page therefore makes 1,001 calls, and `slice(1)` drops the first entry.
      let lastArrival = Number.NaN;
      shell.answer('called', () => {
        const arrival = performance.now();
        times.push(arrival - lastArrival);
        lastArrival = arrival;
      });
      const done = nextMessage('done');
      page.send('call', count + 1);
      await done;
      return times.slice(1);
    },
    async sendBackAndForth(bytes) {
      const start = performance.now();
      const answer = nextMessage('bytes');
      page.send('bytes', bytes);
      await answer;
      return performance.now() - start;
    },
  };
}

async function openPlainSocket(): Promise<Connection> {
  // The page's first message, its paint time, has been consumed when this resolves, so the next
  // message is already an echo.
  const { socket } = await startBareBrowser(temporaryFolder());
  // Takes the next message as the echo of this data without comparing them. Calls must therefore
  // not overlap, which is why `callRepeatedly` awaits each one.
  async function sendBackAndForth(data: Uint8Array | string): Promise<number> {
    const start = performance.now();
    const answer = once(socket, 'message');
    socket.send(data);
    await answer;
    return performance.now() - start;
  }
  return {
    async callRepeatedly(count) {
      const times: number[] = [];
      while (times.length < count) times.push(await sendBackAndForth('call'));
      return times;
    },
    sendBackAndForth,
  };
}
