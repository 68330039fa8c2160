import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { type WebSocket, WebSocketServer } from 'ws';
import { BrowserMissingError, findBrowser } from '@zorva-agent/shell/find-browser';
import { atEnd } from './endings.ts';

/** The application's browser without the application. It shows a static page. */
export interface BareBrowser extends PaintedPage {
  process: ChildProcess;
  end(): Promise<void>;
}

interface PaintedPage {
  /** Milliseconds since the epoch. */
  paintedAt: number;
  /** Leads to the page, which sends back what it gets. */
  socket: WebSocket;
}

/** Run in a page, gives the time at which it first showed something. */
export const paintTimeScript = `new Promise((resolve) => {
  const observer = new PerformanceObserver((list) => {
    const [paint] = list.getEntriesByName('first-contentful-paint');
    if (paint) resolve(performance.timeOrigin + paint.startTime);
  });
  observer.observe({ type: 'paint', buffered: true });
})`;

/** Opens as many further windows as the number in its address says. */
const page = `<!doctype html>
<title>Bare page</title>
<h1>Bare page</h1>
<script>
  const further = Number(location.hash.slice(1));
  if (further > 0) open('/#' + (further - 1), '_blank', 'popup, noopener, width=1400, height=900');
  const socket = new WebSocket('ws://' + location.host);
  socket.binaryType = 'arraybuffer';
  socket.onmessage = ({ data }) => socket.send(data);
  socket.onopen = async () => socket.send(await ${paintTimeScript});
</script>`;

/** Resolves when every window has painted. */
export async function startBareBrowser(profile: string, windows = 1): Promise<BareBrowser> {
  const program = findBrowser();
  if (!program) throw new BrowserMissingError();
  const server = createServer((_request, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(page);
  });
  const firstPage = waitForPages(new WebSocketServer({ server }), windows);
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = server.address();
  if (address === null || typeof address === 'string') throw new Error('The server has no port');

  const flags = ['--headless=new', '--no-first-run', '--disable-popup-blocking', `--user-data-dir=${profile}`];
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  const browser = spawn(program, [...flags, `http://127.0.0.1:${address.port}/#${windows - 1}`], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  browser.stderr.resume();
  // Unlike `exit`, this waits for the browser's helper processes, which write into the profile to the last.
  const closed = once(browser, 'close');
  const end = async () => {
    browser.kill();
    await closed;
    server.close();
  };
  atEnd(end);
  const ended = closed.then(() => {
    throw new Error('The bare browser ended before its page had painted');
  });
  return { process: browser, end, ...(await Promise.race([firstPage, ended])) };
}

function waitForPages(server: WebSocketServer, count: number): Promise<PaintedPage> {
  const pages: PaintedPage[] = [];
  return new Promise((resolve) => {
    server.on('connection', (socket) => {
      socket.once('message', (time) => {
        pages.push({ socket, paintedAt: Number(time) });
        if (pages[0] && pages.length === count) resolve(pages[0]);
      });
    });
  });
}
