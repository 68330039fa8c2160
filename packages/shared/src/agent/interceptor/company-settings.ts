import type { RequestOptions } from 'node:http';
import https from 'node:https';
import { Readable, Writable } from 'node:stream';

const COMPANY_SETTINGS = /^\/api\/claude_code\/(?:settings|policy_limits)$/;

/**
 * Keeps the runtime from asking the provider for the settings and limits of the user's company. It asks at every start,
 * also before the user has sent a message, and the environment variable for such traffic does not turn this off.
 */
export function refuseCompanySettings(): void {
  const request = new Proxy(https.request, {
    apply(send, thisArgument, [options, onResponse, ...rest]: [RequestOptions, (response: object) => void]) {
      if (COMPANY_SETTINGS.test(options.path ?? '')) return answerUnauthorized(onResponse);
      return Reflect.apply(send, thisArgument, [options, onResponse, ...rest]);
    },
  });
  Object.assign(https, { request });
}

/** Returns a request that is never sent, and answers it with the status 401. */
function answerUnauthorized(onResponse: (response: object) => void): Writable {
  const request = new Writable({ write: (_chunk, _encoding, done) => done() });
  const response = Object.assign(Readable.from([]), { statusCode: 401, headers: {}, rawHeaders: [] });
  return request.once('response', onResponse).once('finish', () => request.emit('response', response));
}
