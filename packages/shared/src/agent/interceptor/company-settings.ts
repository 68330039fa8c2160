import type { ClientRequest, IncomingMessage, RequestOptions } from 'node:http';
import https from 'node:https';
import { Readable, Writable } from 'node:stream';

const COMPANY_SETTINGS = /^\/api\/claude_code\/(?:settings|policy_limits)$/;

/**
 * Keeps the runtime from asking the provider for the settings and limits of the user's company. It asks at every start,
 * also before the user has sent a message, and the environment variable for such traffic does not turn this off.
 */
export function refuseCompanySettings(): void {
  const send = https.request.bind(https);
  const request = (options: RequestOptions, onResponse?: (response: IncomingMessage) => void) =>
    COMPANY_SETTINGS.test(options.path ?? '') ? answerUnauthorized(onResponse) : send(options, onResponse);
  Object.assign(https, { request });
}

function answerUnauthorized(onResponse?: (response: IncomingMessage) => void) {
  const request = new Writable({ write: (_chunk, _encoding, done) => done() });
  const response = Object.assign(Readable.from([]), { statusCode: 401, headers: {}, rawHeaders: [] });
  if (onResponse) request.once('response', onResponse);
  request.once('finish', () => request.emit('response', response));
  return Object.assign(request, { setTimeout: () => request });
}
