import type { CopilotClient } from '@github/copilot-sdk';
import { connectionLost } from '../kept-runtime/failure.ts';
import type { Deferred } from '../kept-runtime/waiting.ts';

const PULSE_MS = 1000;

/** No event tells that the runtime has died, and what it was asked then waits for ever. Fails `life` when it has. */
export async function whileAlive<Value>(
  client: CopilotClient,
  life: Deferred<never>,
  work: Promise<Value>,
): Promise<Value> {
  const pulse = setInterval(() => {
    client.ping().catch(() => life.reject(connectionLost('Copilot')));
  }, PULSE_MS);
  try {
    return await Promise.race([life.promise, work]);
  } finally {
    clearInterval(pulse);
  }
}
