import type { EventEmitter } from 'node:events';
import { setTimeout } from 'node:timers/promises';
import type { MessageBus, MessageLike } from '@jellybrick/dbus-next';

// D-Bus is how applications and the desktop talk to each other on Linux. Its package is optional: only this module loads it.

export interface SessionBus {
  library: typeof import('@jellybrick/dbus-next');
  connection: MessageBus;
  /** Calls a method and answers the values that it returns. */
  call(message: MessageLike): Promise<unknown[]>;
  /** From now on the signals that match the rule come as `message` events of the connection. */
  hear(rule: string): Promise<void>;
  disconnect(): void;
}

/** As long as other D-Bus libraries wait. */
const answerLimit = 25_000;

/** Null when this session has no bus, or the package is not installed. */
export async function connectSessionBus(): Promise<SessionBus | null> {
  const library = await import('@jellybrick/dbus-next').catch(() => null);
  if (!library) return null;
  const connection = library.sessionBus();
  const events: EventEmitter = connection;
  const connected = new Promise<boolean>((resolve) => {
    events.once('connect', () => resolve(true));
    // Stays for good: a connection that breaks later means that the session ends, and must not end us with an exception.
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
