import type { EventChannel, Events } from '../shared/events.ts';
import type { RequestChannel, Requests } from '../shared/requests.ts';

/** The part of the shell's `ShellPage` that the bridge and its handlers use. */
export interface BridgePage {
  readonly id: number;
  readonly isReachable: boolean;
  send(channel: string, ...args: unknown[]): void;
}

interface Shell {
  answer(channel: string, handler: (from: BridgePage, ...args: unknown[]) => unknown): void;
}

export type Handler<Channel extends RequestChannel> = (
  page: BridgePage,
  ...args: Parameters<Requests[Channel]>
) => ReturnType<Requests[Channel]> | Promise<ReturnType<Requests[Channel]>>;

/** The main process's side of `appBridge`: answers the pages' requests and sends them events. */
export class Bridge {
  readonly #shell: Shell;
  readonly #handled = new Set<RequestChannel>();

  constructor(shell: Shell) {
    this.#shell = shell;
  }

  /**
   * Sets the only handler of a channel. If the handler throws, the page's call fails with the error's text. This
   * function does not check the types of the arguments, and a page can send any value. So a handler must check a value
   * before it stores it, runs it or uses it in a path.
   */
  handle<Channel extends RequestChannel>(channel: Channel, handler: Handler<Channel>): void {
    if (this.#handled.has(channel)) throw new Error(`The channel "${channel}" has a handler already`);
    this.#handled.add(channel);
    this.#shell.answer(channel, (page, ...args) => handler(page, ...(args as Parameters<Requests[Channel]>)));
  }

  /** Sends an event to a page. Does nothing if the page cannot be reached. */
  send<Channel extends EventChannel>(page: BridgePage, channel: Channel, ...args: Events[Channel]): void {
    if (page.isReachable) page.send(channel, ...args);
  }
}
