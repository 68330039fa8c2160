/*
 * Tests sign-in requests from the pending message to the stored credential, the events for the
 * windows and the text for the agent. Each test gets a fresh workspace with one session, adds a
 * request to it, and then answers through the form or starts the browser sign-in. Sources,
 * credentials and messages go through the modules that the application uses, while sendMessage
 * only records its text. All requests share one id and one source slug, so the helpers need not be
 * told which request is meant.
 */
import type { ApiSourceConfig, AuthRequest, CredentialInputMode } from '@zorva-agent/core';
import { getSourceCredentialManager } from '@zorva-agent/shared/auth';
import { ensureSourcesDir, isSourceUsable, loadSource, saveSourceConfig } from '@zorva-agent/shared/sources';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CredentialResponse } from '../../../shared/records.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { addSignInRequest, handleCredentialInput, startSessionOAuth } from './sign-in-requests.ts';

let workspace: TestWorkspace;
let session: ManagedSession;
let toldToAgent: string[];
/**
 * The text is recorded as soon as this is called, so the tests can read it after an answer
 * although the code under test does not await the sending. It must return a promise, because that
 * code attaches a catch to it.
 */
const sendMessage = async (_: ManagedSession, text: string) => void toldToAgent.push(text);
/**
 * The address has the same origin as the default baseUrl in addSource. With another origin,
 * nothing would be stored and the user would be asked again.
 */
const request = {
  requestId: 'r',
  sessionId: 's',
  sourceSlug: 'shop',
  sourceName: 'Shop',
  sourceUrl: 'https://shop.example/',
};

beforeEach(async () => {
  workspace = new TestWorkspace();
  session = await workspace.addSession('s', { messages: [] });
  session.messagesLoaded = true;
  toldToAgent = [];
  ensureSourcesDir(session.workspace.rootPath);
});

/**
 * A second call in the same test replaces the configuration, because the slug stays the same.
 */
function addSource(api: Partial<ApiSourceConfig>): void {
  const source = { id: 'shop', slug: 'shop', name: 'Shop', provider: 'custom', enabled: true, type: 'api' } as const;
  const config = { baseUrl: 'https://shop.example', authType: 'header', ...api } as const;
  saveSourceConfig(session.workspace.rootPath, { ...source, api: config });
}

function answer(fields: Partial<CredentialResponse>): Promise<boolean> {
  const response = { type: 'credential', cancelled: false, ...fields } as const;
  return handleCredentialInput(session, 'r', response, sendMessage);
}

// Each row holds the requested mode, the changes to the source, the fields of the form and the
// expected credential. In the "basic" row no password is entered, so an empty one is stored with
// the name.
test.each<[CredentialInputMode, Partial<ApiSourceConfig>, Partial<CredentialResponse>, unknown]>([
  ['header', {}, { value: 'key' }, 'key'],
  // The source decides how the key is sent, even if the model asks for another way.
  ['bearer', { authType: 'query' }, { value: 'key' }, 'key'],
  ['basic', { authType: 'basic' }, { username: 'ann' }, { username: 'ann', password: '' }],
  ['multi-header', { headerNames: ['A', 'B'] }, { headers: { A: '1', B: '2' } }, { A: '1', B: '2' }],
])('what the user enters for "%s" is what the source gets', async (mode, api, response, credential) => {
  addSource(api);
  addSignInRequest(session, { ...request, type: 'credential', mode });
  expect(await answer(response)).toBe(true);

  const source = loadSource(session.workspace.rootPath, 'shop');
  expect(source && isSourceUsable(source)).toBe(true);
  expect(source && (await getSourceCredentialManager().getApiCredential(source))).toEqual(credential);
  expect(session.enabledSourceSlugs).toEqual(['shop']);
  expect(toldToAgent).toEqual(['Authentication completed for shop. Credentials have been saved.']);
  expect(workspace.events).toMatchObject([
    { type: 'auth_request', message: { content: 'Authentication required for Shop' } },
    { type: 'auth_completed', requestId: 'r', success: true },
    { type: 'sources_changed' },
  ]);
});

// In the second row, the part before the @ is user information, so the host is other.example and
// not shop.example. The address shown to the user leaves out that part and the query, which
// contains a key.
test.each([
  ['https://other.example', 'https://other.example/'],
  ['https://shop.example@other.example/v1?key=secret', 'https://other.example/v1'],
])('a key that was entered for one server is not stored for %s', async (baseUrl, sourceUrl) => {
  addSource({});
  addSignInRequest(session, { ...request, type: 'credential', mode: 'bearer' });
  addSource({ baseUrl });
  // True although nothing was stored, because the request was open and stays open.
  expect(await answer({ value: 'key' })).toBe(true);
  const credentialOf = async () => {
    const source = loadSource(session.workspace.rootPath, 'shop');
    return source && getSourceCredentialManager().getApiCredential(source);
  };
  expect([await credentialOf(), toldToAgent]).toEqual([null, []]);
  // The form stays open and shows the address of the new server.
  expect(session.messages).toMatchObject([{ authStatus: 'pending', authSourceUrl: sourceUrl }]);
  expect(workspace.events.at(-1)).toMatchObject({ type: 'auth_address_changed', requestId: 'r', sourceUrl });
  // Works this time, because the request now holds the new address and its origin matches the
  // source.
  await answer({ value: 'another key' });
  expect(await credentialOf()).toBe('another key');
});

test('a request is answered once, also after a restart', async () => {
  addSignInRequest(session, { ...request, type: 'credential', mode: 'bearer' });
  await flushSession(session);
  // Imitates a restart: the messages are gone from memory, so the request has to come from what
  // was flushed to storage.
  session.messagesLoaded = false;
  session.messages = [];

  expect(await answer({ cancelled: true })).toBe(true);
  expect(await answer({ value: 'key' })).toBe(false);
  expect(toldToAgent).toEqual(['Authentication cancelled for shop.']);
  await flushSession(session);
  expect(loadStored(session)?.messages).toMatchObject([{ authStatus: 'cancelled' }]);
});

test('a sign-in that fails says why', async () => {
  const oauth: AuthRequest = { ...request, type: 'oauth' };
  addSignInRequest(session, oauth);
  // A browser sign-in cannot be answered with a form. The request must stay pending, or the next
  // line would do nothing.
  expect(await answer({ value: 'key' })).toBe(false);
  await startSessionOAuth(session, 'r', sendMessage);
  expect(toldToAgent).toEqual(['Authentication failed for shop: Source shop not found']);
  expect(session.messages).toMatchObject([{ authStatus: 'failed', authError: 'Source shop not found' }]);
});

test('the card and the agent get the account that has signed in', async () => {
  const account = { email: 'ann@example.com', workspace: 'Acme' };
  const signIn = vi.spyOn(getSourceCredentialManager(), 'authenticate');
  signIn.mockResolvedValueOnce({ success: true, ...account });
  // The source has to exist with the address of the request, because both are checked before
  // authenticate is called.
  addSource({});
  addSignInRequest(session, { ...request, type: 'oauth-slack' });
  await startSessionOAuth(session, 'r', sendMessage);
  expect(session.messages).toMatchObject([{ authEmail: account.email, authWorkspace: account.workspace }]);
  expect(toldToAgent).toEqual([
    'Authentication completed for shop. Signed in as ann@example.com. Connected to workspace: Acme. Credentials have been saved.',
  ]);
});

test('a sign-in in the browser can be cancelled', async () => {
  addSignInRequest(session, { ...request, type: 'oauth-google' });
  // No source was added: cancelling does not load it, so a request can be cancelled even if its
  // source is gone.
  expect(await answer({ cancelled: true })).toBe(true);
  expect(session.messages).toMatchObject([{ authStatus: 'cancelled' }]);
  expect(toldToAgent).toEqual(['Authentication cancelled for shop.']);
});
