import type { CopilotClient } from '@github/copilot-sdk';
import { connectionLost } from '../kept-runtime/failure.ts';
import type { Deferred } from '../kept-runtime/waiting.ts';

const PULSE_MS = 1000;

/**
 * Rejects when the runtime has died while `work` was waiting for it. The SDK does not report that, and its requests
 * would wait forever. A ping every second detects it and rejects `life`.
 */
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
