import type { EventEmitter } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import type { MessageBus, MessageLike } from '@jellybrick/dbus-next';

// Linux applications and desktops communicate over D-Bus. The npm package for D-Bus is optional, so only this module
// imports it.

export interface SessionBus {
  library: typeof import('@jellybrick/dbus-next');
  connection: MessageBus;
  /** Calls a method and returns its result values. */
  call(message: MessageLike): Promise<unknown[]>;
  /** Subscribes to the signals that match `rule`, a D-Bus match rule. They arrive as `message` events of the connection. */
  hear(rule: string): Promise<void>;
  disconnect(): void;
}

/**
 * In milliseconds. How long to wait for the connection or for the answer to a call. Other D-Bus libraries use the same
 * limit.
 */
const answerLimit = 25_000;

/**
 * Connects to the D-Bus of the user's desktop. Returns null if there is none, or if the npm package for D-Bus is not
 * installed.
 */
export async function connectSessionBus(): Promise<SessionBus | null> {
  const library = await import('@jellybrick/dbus-next').catch(() => null);
  if (!library) return null;
  const connection = library.sessionBus();
  const events: EventEmitter = connection;
  const connected = new Promise<boolean>((resolve) => {
    events.once('connect', () => resolve(true));
    // This listener stays, because a later connection error without a listener would end this process.
    events.on('error', () => resolve(false));
  });
  if (!(await Promise.race([connected, setTimeout(answerLimit, false, { ref: false })]))) return null;

  const call = async (message: MessageLike): Promise<unknown[]> => {
    const answer = connection.call(new library.Message(message));
    const reply = await Promise.race([answer, setTimeout(answerLimit, null, { ref: false })]);
    if (!reply) throw new Error(`${message.destination} does not answer`);
    return reply.body;
  };
  return {
    library,
    connection,
    call,
    async hear(rule) {
      const bus = 'org.freedesktop.DBus';
      await call({
        destination: bus,
        path: '/org/freedesktop/DBus',
        interface: bus,
        member: 'AddMatch',
        signature: 's',
        body: [rule],
      });
    },
    disconnect: () => connection.disconnect(),
  };
}
