import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { BrowserMissingError, claimInstance, Shell } from '@zorva-agent/shell';
import { IPC_CHANNELS } from '../shared/channels.ts';
import { Bridge } from './bridge.ts';
import type { SessionManager } from './sessions/session-manager.ts';
import { createSystemTray } from './tray.ts';
import { WindowManager } from './window-manager.ts';

const programFolder = fileURLToPath(new URL('.', import.meta.url));
const shellFolder = join(CONFIG_DIR, 'shell');

let windows: WindowManager | undefined;
const commandLine = { argv: process.argv.slice(2), cwd: process.cwd() };
const instance = await claimInstance(shellFolder, commandLine, () => windows?.showWindow());
if (!instance) process.exit(0); // the running instance has our command line

const shell = new Shell({
  id: 'tolvan-agents',
  name: 'Tolvan Agents',
  dataDir: shellFolder,
  pagesDir: join(programFolder, 'renderer'),
  devServer: process.env.DEV_SERVER_URL,
  pageScripts: [join(programFolder, 'page-link.js'), join(programFolder, 'bridge.js')],
  icon: join(programFolder, 'resources/icon.png'),
  headless: process.env.TOLVAN_HEADLESS === '1',
  debuggingPort: process.env.TOLVAN_DEBUGGING_PORT === '1',
});

let sessions: SessionManager | undefined;

async function quit(exitCode = 0): Promise<never> {
  instance?.release(); // first: a start from now on is to open a window of its own
  await Promise.all([sessions?.cleanup(), shell.dispose()]);
  process.exit(exitCode);
}

shell.on('browser-lost', (reason) => {
  console.error(reason);
  void quit(1);
});
process.on('SIGINT', () => void quit());
process.on('SIGTERM', () => void quit());

const starting = startShell();
// While the browser starts. It brings most of the program along, which takes as long.
const { startWork } = await import('./start-work.ts');
// No window shows a workspace of its own yet: all of them hear of every session.
const work = startWork(programFolder, (_workspaceId, channel, ...args) => windows?.send(channel, ...args));
sessions = work.sessions;
await starting;

const bridge = new Bridge(shell);
windows = new WindowManager(shell, bridge);
registerHandlers(bridge, windows);
const tray = createSystemTray(windows, quit);
shell.on('activated', () => windows?.showWindow());
shell.on('no-windows-left', () => {
  if (!tray.isShown && process.platform !== 'darwin') void quit();
});
const window = windows.createWindow();
if (work.notice) void shell.ask(window, work.notice);

async function startShell(): Promise<void> {
  try {
    await shell.start();
  } catch (error) {
    if (!(error instanceof BrowserMissingError)) throw error;
    console.error(error.message);
    await quit(1);
  }
}

function registerHandlers(bridge: Bridge, windows: WindowManager): void {
  bridge.handle(IPC_CHANNELS.GET_HOME_DIR, () => homedir());
  bridge.handle(IPC_CHANNELS.WINDOW_CONFIRM_CLOSE, (page) => windows.forceCloseWindow(page.id));
  bridge.handle(IPC_CHANNELS.CLOSE_WINDOW, (page) => windows.closeWindow(page.id));
  bridge.handle(IPC_CHANNELS.MENU_NEW_WINDOW, () => void windows.createWindow());
  bridge.handle(IPC_CHANNELS.MENU_QUIT, () => quit());
}
