import type { EditCommand } from '../types.ts';
import type { AskWindow } from './browser-window.ts';
import type { LinkEnd } from './link-end.ts';

/** The page of a window: the same object with the same id, whatever becomes of the page in the browser. */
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

  /** Events can be sent to it. One that is still loading gets them when its link opens. */
  get isReachable(): boolean {
    return this.#isReachable;
  }

  get zoom(): number {
    return this.#zoom;
  }

  /** Dropped when the page is not reachable. */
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

  /** Starts from the factor that the page has, however it came by it. Changes wait for each other. */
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

  /** For its window: this is the page now. */
  arrive(url: string): void {
    this.#url = url;
    this.#isReachable = true;
  }

  /** For its window: the page crashed, failed to load or was closed. */
  depart(): void {
    this.#isReachable = false;
    this.link.drop();
  }

  /** For its window: the browser is gone. The next one is to show the same page. */
  restore(): void {
    this.link.drop();
    this.#isReachable = true;
    this.#ask((window) => window.load(this.#url));
    this.#ask((window) => window.setZoom(this.#zoom));
  }
}
