/*
 * Checks the whole way by which a separate tool program gets a refused access token renewed in
 * this process. A local API acts as both the token endpoint and the service, and a real `Loopback`
 * carries the renewal request. The environment built by `prepareToolServers` is copied into this
 * process, and a second copy of the modules then takes the part of the program.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import { getSourceCredentialManager } from '../../auth/index.ts';
import { oauthSettings } from '../../auth/oauth-settings.ts';
import { setToolProgramFolder } from '../../mcp/index.ts';
import { addSource, startApi, temporaryWorkspace } from '../../sources/test-sources.ts';
import { Loopback } from './loopback.ts';
import { prepareToolServers } from './tool-servers.ts';

test('the program with the API tools lets the main process renew a refused token', async () => {
  // Refuses the stored token `old` with 401 and accepts only `new`, which is handed out at
  // `/token`.
  const api = await startApi(({ url, headers }, response) => {
    if (url === '/token') response.end('{"access_token":"new","expires_in":3600}');
    else response.writeHead(headers.authorization === 'Bearer new' ? 200 : 401).end('Answer');
  });
  const loopback = new Loopback();
  await loopback.start();
  onTestFinished(() => (api.close(), loopback.dispose()));
  // Changes the settings of the first module copy, which answers the renewal request. The copy
  // loaded after the reset has a settings object of its own.
  Object.assign(oauthSettings, { GOOGLE_TOKEN_URL: `${api.url}/token`, GOOGLE_API_HOSTS: ['127.0.0.1'] });

  const workspaceRoot = temporaryWorkspace();
  const fields = { api: { baseUrl: api.url, authType: 'bearer' }, provider: 'google', isAuthenticated: true } as const;
  const stored = { value: 'old', refreshToken: 'refresh', clientId: 'c', clientSecret: 's' };
  await getSourceCredentialManager().save(addSource(workspaceRoot, 'mail', fields), stored);

  setToolProgramFolder('/');
  const place = { workspaceRoot, sessionId: 'a', home: workspaceRoot, loopback, mark: {} };
  const server = prepareToolServers({ servers: {}, apiSlugs: ['mail'] }, place)['api-bridge'];
  if (server?.type !== 'stdio') throw new Error('The program is missing');
  // Has to happen before the second import, so that values read while the modules load are the
  // program's too.
  for (const [name, value] of Object.entries(server.env ?? {})) vi.stubEnv(name, value);

  vi.resetModules(); // loads the modules a second time, as the program does
  const { createProgramTools } = await import('../../mcp/index.ts');
  const { createApiTool } = await import('../../source-servers/api/index.ts');
  const { loadSource } = await import('../../sources/index.ts');
  const source = loadSource(workspaceRoot, 'mail');
  const tools = createProgramTools({ tools: source ? [createApiTool(source)] : [], context: {} });
  const answer = await tools.call('api_mail', { method: 'GET', path: 'inbox' }, new AbortController().signal);
  expect(answer).toEqual({ content: [{ type: 'text', text: 'Answer' }] });
});
