import type { EditCommand } from '../types.ts';
import type { AskWindow } from './browser-window.ts';
import type { LinkEnd } from './link-end.ts';

/**
 * The page of a window. The object and its id stay the same when the page reloads or crashes, and when the browser
 * restarts.
 */
export class ShellPage {
  readonly id: number;
  /** Only the shell uses the link directly. The application calls `send`. */
  readonly link: LinkEnd;
  readonly #base: string;
  readonly #ask: AskWindow;
  #url: string;
  #zoom = 1;
  #zooming: Promise<unknown> = Promise.resolve();
  #isReachable = true;

  constructor(id: number, link: LinkEnd, base: string, ask: AskWindow) {
    this.id = id;
    this.link = link;
    this.#base = base;
    this.#ask = ask;
    this.#url = base;
  }

  get url(): string {
    return this.#url;
  }

  /**
   * Whether events can be sent to the page. False after the page has crashed, failed to load or closed. True while the
   * page is loading, because the events then wait until its link is open.
   */
  get isReachable(): boolean {
    return this.#isReachable;
  }

  get zoom(): number {
    return this.#zoom;
  }

  /** Sends an event to the page. Does nothing if the page is not reachable. */
  send(channel: string, ...args: unknown[]): void {
    if (this.#isReachable) this.link.send({ kind: 'event', channel }, args);
  }

  load(page: string, query: Record<string, string> = {}): void {
    const url = new URL(page, this.#base);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    this.#url = url.href;
    this.#ask((window) => window.load(url.href));
  }

  /** Reloads the page, also after a crash. */
  reload(): void {
    this.#ask((window) => window.reload());
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    this.#ask((window) => window.setZoom(factor));
  }

  /**
   * Changes the zoom, starting from the browser's current factor, because a person can also zoom with the mouse wheel.
   * Each change waits for the previous one.
   */
  changeZoom(change: (factor: number) => number): void {
    this.#ask((window) => {
      const zoom = async () => window.setZoom((this.#zoom = change(await window.getZoom())));
      return (this.#zooming = this.#zooming.then(zoom, zoom));
    });
  }

  /** Runs an editing command, such as copy, on the element that has the focus. */
  edit(command: EditCommand): void {
    this.#ask((window) => window.edit(command));
  }

  toggleDevTools(): void {
    this.#ask((window) => window.toggleDevTools());
  }

  /** `ShellWindow` calls this when the window shows a page at this address. */
  arrive(url: string): void {
    this.#url = url;
    this.#isReachable = true;
  }

  /** `ShellWindow` calls this when the page has crashed, failed to load or closed. */
  depart(): void {
    this.#isReachable = false;
    this.link.drop();
  }

  /** `ShellWindow` calls this when the browser has ended. The next browser will load the same page with the same zoom. */
  restore(): void {
    this.link.drop();
    this.#isReachable = true;
    this.#ask((window) => window.load(this.#url));
    this.#ask((window) => window.setZoom(this.#zoom));
  }
}
