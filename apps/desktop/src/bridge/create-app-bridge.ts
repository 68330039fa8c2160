import { type AppBridge, EVENT_MEMBERS, REQUEST_MEMBERS } from '../shared/app-bridge.ts';
import { IPC_CHANNELS } from '../shared/channels.ts';
import type { Requests } from '../shared/requests.ts';

/** The page's end of the connection to the main process. */
export interface Link {
  call(channel: string, ...args: unknown[]): Promise<unknown>;
  tell(channel: string, ...args: unknown[]): void;
  /** The returned function ends the registration. Calling it again does nothing. */
  hear(channel: string, listener: (...values: unknown[]) => void): () => void;
  beforeEnd(save: () => Promise<unknown>): () => void;
  versions: { runtime: string; engine: string; shell: string };
}

/** The members that the two tables list. */
type TableMembers = Pick<AppBridge, keyof typeof REQUEST_MEMBERS | keyof typeof EVENT_MEMBERS>;

type AuthAnswer = ReturnType<Requests[typeof IPC_CHANNELS.ONBOARDING_GET_AUTH_STATE]>;

type Listener = (...values: unknown[]) => void;

/**
 * These events can open a window. In a new window, the event arrives before the page's own scripts have run, so it must
 * wait for its listener.
 */
const HELD_EVENTS = new Set<string>([IPC_CHANNELS.DEEP_LINK_NAVIGATE, IPC_CHANNELS.NOTIFICATION_NAVIGATE]);

export function createAppBridge(link: Link): AppBridge {
  const requests = Object.entries(REQUEST_MEMBERS).map(([member, [channel, count]]) => [
    member,
    async (...args: unknown[]) => link.call(channel, ...exactly(count, args)),
  ]);
  const subscriptions = Object.entries(EVENT_MEMBERS).map(([member, [channel, count]]) => {
    const hear = HELD_EVENTS.has(channel) ? holdUntilHeard(link, channel) : link.hear.bind(link, channel);
    return [member, (listener: Listener) => hear((...values) => listener(...exactly(count, values)))];
  });
  const members: TableMembers = Object.fromEntries([...requests, ...subscriptions]);
  const askAuth = async () => (await link.call(IPC_CHANNELS.ONBOARDING_GET_AUTH_STATE)) as AuthAnswer;

  return Object.freeze({
    ...members,
    getAuthState: async () => (await askAuth()).authState,
    getSetupNeeds: async () => (await askAuth()).setupNeeds,
    debugLog: (...values: unknown[]) => link.tell(IPC_CHANNELS.DEBUG_LOG, ...values),
    beforePageEnds: (save: () => Promise<unknown>) => link.beforeEnd(save),
    getVersions: () => ({ ...link.versions }),
  });
}

/** Keeps the channel's events until the first listener subscribes, which then gets them in their order. */
function holdUntilHeard(link: Link, channel: string): (listener: Listener) => () => void {
  const held: unknown[][] = [];
  const stopHolding = link.hear(channel, (...values) => held.push(values));
  return (listener) => {
    stopHolding();
    const off = link.hear(channel, listener);
    for (const values of held.splice(0)) listener(...values);
    return off;
  };
}

/**
 * Returns exactly `count` values. A missing argument is undefined, and surplus ones, such as the event of a click, are
 * dropped.
 */
const exactly = (count: number, values: unknown[]) => Array.from({ length: count }, (_, at) => values[at]);
