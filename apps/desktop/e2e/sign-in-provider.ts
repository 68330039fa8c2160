import { once } from 'node:events';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, join } from 'node:path';
import { text } from 'node:stream/consumers';

/** Replaces the system's browser with a script that records the addresses. `opened` returns them. */
export function fakeBrowser(home: string) {
  const folder = join(home, 'bin');
  const notes = join(folder, 'opened');
  mkdirSync(folder);
  writeFileSync(notes, '');
  for (const name of ['xdg-open', 'open']) {
    writeFileSync(join(folder, name), '#!/bin/sh\necho "$1" >> "$(dirname "$0")/opened"\n', { mode: 0o755 });
  }
  return {
    env: { PATH: folder + delimiter + process.env.PATH },
    opened: () => readFileSync(notes, 'utf8').split('\n').filter(Boolean),
  };
}

/**
 * Simulates the three providers of subscriptions. It accepts the code "good", and the device code once
 * `isDeviceApproved` is true.
 */
export async function startSignInProvider() {
  const server = createServer(async (request, response) => {
    const [status, body] = answer(request.url, await text(request));
    response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  function answer(path: string | undefined, body: string): [number, object] {
    if (path === '/device') {
      return [
        200,
        { device_code: 'device', user_code: 'WXYZ-2468', verification_uri: `${url}/login/device`, interval: 0.05 },
      ];
    }
    const tokens = {
      access_token: 'gho_secret-access', // Copilot accepts only tokens in GitHub's format.
      refresh_token: 'secret-refresh',
      id_token: 'secret-id',
      expires_in: 3600,
    };
    if (body.includes('device_code'))
      return [200, provider.isDeviceApproved ? tokens : { error: 'authorization_pending' }];
    return /code(=|":")good/.test(body) ? [200, tokens] : [400, { error: 'invalid_grant' }];
  }

  const settings = {
    CLIENT_ID: 'client',
    // Each test process has its own port, below those that the system assigns.
    CALLBACK_PORT: String(20_000 + (process.pid % 10_000)),
    AUTH_URL: `${url}/authorize`,
    TOKEN_URL: `${url}/token`,
    REDIRECT_URI: `${url}/code`,
    DEVICE_CODE_URL: `${url}/device`,
  };
  const variables = ['CLAUDE', 'CHATGPT', 'GITHUB'].flatMap((name) =>
    Object.entries(settings).map(([setting, value]) => [`${name}_OAUTH_${setting}`, value] as const),
  );
  const provider = {
    env: Object.fromEntries(variables),
    isDeviceApproved: false,
    close: () => server.close().closeAllConnections(),
  };
  return provider;
}
