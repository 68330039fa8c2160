import type { EditCommand } from '../types.ts';
import type { AskWindow } from './browser-window.ts';
import type { LinkEnd } from './link-end.ts';

/** The page of a window. The object and its id stay the same when the page reloads, crashes or loses its browser. */
export class ShellPage {
  readonly id: number;
  /** For the shell. */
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

  /** Whether events can be sent to the page. A page that is still loading receives them when its link opens. */
  get isReachable(): boolean {
    return this.#isReachable;
  }

  get zoom(): number {
    return this.#zoom;
  }

  /** Does nothing if the page is not reachable. */
  send(channel: string, ...args: unknown[]): void {
    if (this.#isReachable) this.link.send({ kind: 'event', channel }, args);
  }

  load(page: string, query: Record<string, string> = {}): void {
    const url = new URL(page, this.#base);
    for (const [name, value] of Object.entries(query)) url.searchParams.set(name, value);
    this.#url = url.href;
    this.#ask((window) => window.load(url.href));
  }

  /** Also brings back a page that crashed. */
  reload(): void {
    this.#ask((window) => window.reload());
  }

  setZoom(factor: number): void {
    this.#zoom = factor;
    this.#ask((window) => window.setZoom(factor));
  }

  /** Asks the browser for the current factor, because a person can zoom there too. Changes wait for each other. */
  changeZoom(change: (factor: number) => number): void {
    this.#ask((window) => {
      const zoom = async () => window.setZoom((this.#zoom = change(await window.getZoom())));
      return (this.#zooming = this.#zooming.then(zoom, zoom));
    });
  }

  /** Acts on the element that has the focus. */
  edit(command: EditCommand): void {
    this.#ask((window) => window.edit(command));
  }

  toggleDevTools(): void {
    this.#ask((window) => window.toggleDevTools());
  }

  /** For the window: the page has this address now. */
  arrive(url: string): void {
    this.#url = url;
    this.#isReachable = true;
  }

  /** For the window: the page crashed, failed to load or was closed. */
  depart(): void {
    this.#isReachable = false;
    this.link.drop();
  }

  /** For the window: the browser is gone. The next browser will show the same page. */
  restore(): void {
    this.link.drop();
    this.#isReachable = true;
    this.#ask((window) => window.load(this.#url));
    this.#ask((window) => window.setZoom(this.#zoom));
  }
}
