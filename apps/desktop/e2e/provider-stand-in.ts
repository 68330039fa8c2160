import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';

const SITES = [
  'auth.openai.com',
  'chatgpt.com',
  'github.com',
  '*.github.com',
  '*.githubcopilot.com',
  '*.claude.com',
  '*.anthropic.com',
];

const CLAUDE_USER = { account: { uuid: 'a', email: 'a@example.com' }, organization: {} };
const COPILOT_USER = { login: 'someone', endpoints: { api: 'https://api.githubcopilot.com' } };

/** Sent to the model instead of the runtime's own request, because Node may not be able to decompress that request. */
const QUESTION = {
  stream: true,
  input: [{ type: 'message', role: 'user', content: [{ type: 'input_text', text: '!say hi' }] }],
};

/**
 * Answers the agent runtimes in place of the subscription providers. A runtime that starts with this `env` sends all
 * its https requests here. Requests to a model are passed on to the fake provider at `modelUrl`, which answers with
 * "hi".
 */
export async function startProviderStandIn(modelUrl: string) {
  const folder = mkdtempSync(join(tmpdir(), 'stand-in-'));
  const site = createSecureServer(makeCertificate(folder), (request, response) => void answer(request, response));
  const proxy = createServer().on('connect', (_, socket) => {
    socket.on('error', () => {});
    socket.write('HTTP/1.1 200 OK\r\n\r\n', () => site.emit('connection', socket));
  });
  await once(proxy.listen(0, '127.0.0.1'), 'listening');
  const address = `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`;
  const authority = join(folder, 'ca.pem');
  let tokenCount = 0;

  const standIn = {
    env: {
      HTTPS_PROXY: address,
      https_proxy: address,
      NO_PROXY: 'localhost,127.0.0.1',
      NODE_EXTRA_CA_CERTS: authority,
      SSL_CERT_FILE: authority,
    },
    /** The host and path of each request. */
    requests: [] as string[],
    /** If true, every request for tokens is refused. */
    refusesTokens: false,
    /** The only access token that is accepted for requests to the model. */
    token: '',
    close() {
      proxy.close().closeAllConnections();
      site.close().closeAllConnections();
      rmSync(folder, { recursive: true });
    },
  };

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const path = `${request.headers.host}${request.url?.replace(/\?.*/, '')}`;
    const body = (await buffer(request)).toString();
    standIn.requests.push(path);
    const send = (status: number, body: object) =>
      response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));

    // Codex also requests an API key here. The request is refused, because the application does not use such a key.
    if (body.includes('token-exchange')) return void send(400, {});
    if (/\/(oauth\/token|access_token)$/.test(path)) {
      return void (standIn.refusesTokens
        ? send(401, { error: { code: 'refresh_token_expired' } })
        : send(200, makeTokens(path)));
    }
    if (request.headers.authorization !== `Bearer ${standIn.token}`) return void send(401, {});
    if (path === 'api.github.com/copilot_internal/user') return void send(200, COPILOT_USER);
    if (path.endsWith('/oauth/profile')) return void send(200, CLAUDE_USER);
    const question = request.headers['content-encoding'] ? JSON.stringify(QUESTION) : body;
    const said = await fetch(modelUrl + request.url, {
      method: request.method,
      body: request.method === 'POST' ? question : undefined,
    });
    const type = said.headers.get('content-type') ?? '';
    response.writeHead(said.status, { 'content-type': type }).end(await said.text());
  }

  function makeTokens(path: string) {
    const auth = { chatgpt_account_id: 'account', chatgpt_plan_type: 'plus' };
    const claims = { exp: Math.floor(Date.now() / 1000) + 3600, 'https://api.openai.com/auth': auth };
    const parts = [{ alg: 'none' }, claims, ++tokenCount].map((part) =>
      Buffer.from(JSON.stringify(part)).toString('base64url'),
    );
    // Copilot accepts only tokens in GitHub's format.
    standIn.token = path.startsWith('github.com') ? `gho_${tokenCount}` : parts.join('.');
    return {
      access_token: standIn.token,
      id_token: standIn.token,
      refresh_token: `refresh-${tokenCount}`,
      expires_in: 3600,
      scope: 'user:profile user:inference',
    };
  }
  return standIn;
}

function makeCertificate(folder: string) {
  const openssl = (line: string) => execFileSync('openssl', line.split(' '), { cwd: folder, stdio: 'ignore' });
  writeFileSync(join(folder, 'names'), `subjectAltName=${SITES.map((site) => `DNS:${site}`)}`);
  openssl('req -x509 -newkey rsa:2048 -nodes -keyout ca.key -subj /CN=stand-in -out ca.pem -days 2');
  openssl('req -newkey rsa:2048 -nodes -keyout site.key -subj /CN=site -out site.csr');
  openssl('x509 -req -in site.csr -CA ca.pem -CAkey ca.key -CAcreateserial -days 2 -extfile names -out site.pem');
  return { key: readFileSync(join(folder, 'site.key')), cert: readFileSync(join(folder, 'site.pem')) };
}
