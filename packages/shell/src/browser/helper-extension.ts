import { copyFileSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Emitter } from '../emitter.ts';
import type { WindowState } from '../types.ts';
import type { DevToolsSession } from './devtools-pipe.ts';

/** The functions of the browser's extension API that the shell calls. */
interface ExtensionCalls {
  'notifications.clear'(id: string): void;
  'notifications.create'(
    id: string,
    options: { type: 'basic'; title: string; message: string; iconUrl: string },
  ): string;
  'power.releaseKeepAwake'(): void;
  'power.requestKeepAwake'(level: 'display'): void;
  'system.display.getInfo'(): { workArea: Place }[];
  'tabs.getZoom'(tab: number): number;
  'tabs.setZoom'(tab: number, factor: number): void;
  'tabs.setZoomSettings'(tab: number, settings: { scope: 'per-tab' }): void;
  'windows.create'(options: { type: 'popup'; url: string; focused: boolean } & Partial<Place>): WindowReport;
  'windows.get'(window: number): WindowReport;
  'windows.getAll'(options: { populate: true }): WindowReport[];
  'windows.getLastFocused'(): WindowReport;
  'windows.update'(window: number, change: WindowChange): WindowReport;
}

export interface Place {
  left: number;
  top: number;
  width: number;
  height: number;
}

export type WindowChange = Partial<Place> & { focused?: boolean; state?: WindowState };

export interface WindowReport extends Place {
  id: number;
  state: WindowState;
  focused: boolean;
  /** Present only in the answers to `windows.create` and `windows.getAll`. */
  tabs?: { id: number }[];
}

interface Reports {
  /** The worker has started and can be called. */
  ready: [];
  /** A window was moved, resized, minimised or maximised. */
  window: [window: WindowReport];
  'notification-clicked': [id: string];
  'notification-closed': [id: string];
}

const worker = `
const report = (...values) => self.reportToShell?.(JSON.stringify(values));
chrome.windows.onBoundsChanged.addListener((window) => report('window', window));
chrome.notifications.onClicked.addListener((id) => report('notification-clicked', id));
chrome.notifications.onClosed.addListener((id) => report('notification-closed', id));
self.hasBegun = true;
report('ready');
`;
const workerFile = 'worker.js';
const iconFile = 'icon.png';

/** A transparent pixel, because a notification must have an icon. */
const noIcon = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
);

/**
 * Writes the extension into its folder. It contains no logic, because the shell runs its commands in the extension's
 * worker.
 */
export function writeHelperExtension(
  folder: string,
  { name, icon, pageOrigin }: { name: string; icon?: string; pageOrigin: string },
): void {
  const manifest = {
    manifest_version: 3,
    name,
    version: '1',
    permissions: ['notifications', 'power', 'system.display'],
    host_permissions: [`http://${new URL(pageOrigin).hostname}/*`], // allows the extension to change the pages' zoom
    icons: { 128: iconFile },
    background: { service_worker: workerFile },
  };
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'manifest.json'), JSON.stringify(manifest));
  writeFileSync(join(folder, workerFile), worker);
  // Removes the old copy first. A copy of a read-only file is read-only too, and could not be overwritten.
  rmSync(join(folder, iconFile), { force: true });
  if (icon) copyFileSync(icon, join(folder, iconFile));
  else writeFileSync(join(folder, iconFile), noIcon);
}

/**
 * Calls browser functions that the DevTools protocol lacks, such as notifications. The browser does not suspend the
 * extension's worker while the shell is attached to it.
 */
export class HelperExtension extends Emitter<Reports> {
  readonly #worker: Promise<DevToolsSession>;

  /** Calls wait until the worker has started. If that takes too long, `failure` rejects, and the calls fail. */
  constructor(worker: Promise<DevToolsSession>, failure: Promise<never>) {
    super();
    this.#worker = Promise.race([worker.then((session) => this.#begin(session)), failure]);
    this.#worker.catch(() => {}); // prevents an unhandled rejection; each call reports the failure
  }

  /**
   * Starts the worker and waits until it reports `ready`. Another DevTools client may have started the worker earlier,
   * so a running worker is asked to report again.
   */
  async #begin(worker: DevToolsSession): Promise<DevToolsSession> {
    worker.on('Runtime.bindingCalled', ({ payload }) => {
      const [name, value] = JSON.parse(payload);
      this.emit(name, value);
    });
    const isReady = new Promise<void>((resolve) => this.on('ready', resolve));
    await Promise.all([
      worker.send('Runtime.enable'),
      worker.send('Runtime.addBinding', { name: 'reportToShell' }),
      worker.send('Runtime.runIfWaitingForDebugger'),
    ]);
    await worker.send('Runtime.evaluate', { expression: `self.hasBegun && report('ready')` });
    await isReady;
    return worker;
  }

  async call<Name extends keyof ExtensionCalls>(
    name: Name,
    ...args: Parameters<ExtensionCalls[Name]>
  ): Promise<Awaited<ReturnType<ExtensionCalls[Name]>>> {
    const worker = await this.#worker;
    const { result, exceptionDetails } = await worker.send('Runtime.evaluate', {
      expression: `chrome.${name}(...${JSON.stringify(args)})`,
      awaitPromise: true,
      returnByValue: true,
    });
    if (exceptionDetails) throw new Error(`${name}: ${exceptionDetails.exception?.description}`);
    return result.value as Awaited<ReturnType<ExtensionCalls[Name]>>; // the type that the browser documents for this call
  }
}
