import { join } from 'node:path';
import { isRecord } from '@zorva-agent/core/utils';
import { ensureLegacyConfigDir, LEGACY_CONFIG_DIR } from '../../directories/index.ts';
import { withoutSecrets } from '../../utils/index.ts';
import { parseFields } from './fields.ts';
import { changeRecords, readRecords } from './shared-records.ts';

/** A response of the model's provider with a status of 400 or more. */
export interface LastApiError {
  status: number;
  statusText: string;
  message: string;
  timestamp: number;
}

const ERROR_FILE = join(LEGACY_CONFIG_DIR, 'api-error.json');
const MAX_ERROR_AGE_MS = 5 * 60_000;
/** Longer messages are cut, because a gateway may respond with a whole HTML page. */
const MAX_MESSAGE_LENGTH = 1000;

/** Returns the latest error of one run of the runtime, if it is less than five minutes old. */
export function getLastApiError(runId: string): LastApiError | null {
  const error = readRecords(ERROR_FILE, isApiError).get(runId);
  return error && isRecent(error) ? error : null;
}

/** Records the message of a failed response without any keys. */
export async function captureApiError(runId: string, response: Response, sent: RequestInit['headers']): Promise<void> {
  const { status, statusText } = response;
  const message = withoutKeys(messageOf(await response.text()) || statusText, new Headers(sent));
  ensureLegacyConfigDir();
  await changeRecords(ERROR_FILE, isApiError, (errors) => {
    errors.set(runId, { status, statusText, message: message.slice(0, MAX_MESSAGE_LENGTH), timestamp: Date.now() });
    for (const [id, error] of errors) if (!isRecent(error)) errors.delete(id);
  });
}

/** Returns the provider's message from the body of a failed response. */
export function messageOf(answer: string): string {
  const body = parseFields(answer);
  if (!body) return answer;
  const texts = [isRecord(body.error) ? body.error.message : undefined, body.message];
  return texts.find((text): text is string => typeof text === 'string' && text !== '') ?? '';
}

/** Removes the keys of the request from the message, because some providers quote a refused key. */
function withoutKeys(message: string, sent: Headers): string {
  const keys = [sent.get('x-api-key'), sent.get('authorization')?.replace(/^Bearer /i, '')];
  return withoutSecrets(keys.reduce<string>((text, key) => (key ? text.replaceAll(key, '[REDACTED]') : text), message));
}

function isRecent({ timestamp }: LastApiError): boolean {
  return Date.now() - timestamp < MAX_ERROR_AGE_MS;
}

function isApiError(value: unknown): value is LastApiError {
  return (
    isRecord(value) &&
    typeof value.status === 'number' &&
    typeof value.statusText === 'string' &&
    typeof value.message === 'string' &&
    typeof value.timestamp === 'number'
  );
}
