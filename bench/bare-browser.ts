import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import { BrowserMissingError, findBrowser } from '@zorva-agent/shell/find-browser';
import { type WebSocket, WebSocketServer } from 'ws';
import { atEnd } from './endings.ts';

/** A browser that shows only a static page. The benchmarks compare the application with it. */
interface BareBrowser extends PaintedPage {
  process: ChildProcess;
  end(): Promise<void>;
}

interface PaintedPage {
  /** In milliseconds since the epoch. */
  paintedAt: number;
  /** A WebSocket to the page. The page sends every message back. */
  socket: WebSocket;
}

/** A script for a page. It returns the time at which the page was first painted. */
export const paintTimeScript = `new Promise((resolve) => {
  const observer = new PerformanceObserver((list) => {
    const [paint] = list.getEntriesByName('first-contentful-paint');
    if (paint) resolve(performance.timeOrigin + paint.startTime);
  });
  observer.observe({ type: 'paint', buffered: true });
})`;

/** This page opens further windows. The number after "#" in its address says how many. */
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

/** Resolves when every window has been painted. */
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
  // Waits for `close` and not for `exit`, because the browser's helper processes write to the profile until they end.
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
