/*
 * Carries a sign-in request from its creation to its outcome. A new request is stored as a pending
 * message; the answer, from a form or from the browser, finds that message again, checks that the
 * source still points to the server the user was shown, and obtains or stores the credential. The
 * outcome is then written into the message, told to the windows and sent to the agent. The
 * message's authStatus guards this path: it is tested before the work and again after it, so a
 * request is completed only once.
 */
import type { AuthRequest, LoadedSource, Message } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import { getSourceCredentialManager, type SourceSignInResult } from '@zorva-agent/shared/auth';
import { getServerAddress, getServerUrl, loadSource, markSourceAuthenticated } from '@zorva-agent/shared/sources';
import { createLogger } from '@zorva-agent/shared/utils';
import type { CredentialResponse } from '../../../shared/records.ts';
import { DEEPLINK_SCHEME } from '../../application.ts';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import { addToAnswer } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import type { MessageOptions } from '../session/running-turn.ts';
import { persistSession } from '../storage/persistence.ts';
import { enableSource } from './source-servers.ts';

// An agent can ask the user to sign in to a source. The request is a message of the conversation. The user can answer
// it at any time, even after a restart. The agent receives the outcome as the next message.

export type SendMessage = (session: ManagedSession, text: string, options?: MessageOptions) => Promise<void>;

/**
 * A cancelled sign-in also has success set to false, so code that tells it from a failure must
 * look at cancelled first.
 */
type AuthResult = SourceSignInResult & { cancelled?: boolean };

const log = createLogger('session');

/**
 * Each text ends in "for" because the source's name is appended, as in "Sign in with Slack for
 * Shop".
 */
const DESCRIPTIONS: Record<AuthRequest['type'], string> = {
  credential: 'Authentication required for',
  oauth: 'OAuth authentication for',
  'oauth-google': 'Sign in with Google for',
  'oauth-slack': 'Sign in with Slack for',
  'oauth-microsoft': 'Sign in with Microsoft for',
};

/**
 * Copies into the message what is needed later, because the request object itself is not kept.
 * After a restart, the mode, address and slug are read from the message alone.
 */
export function addSignInRequest(session: ManagedSession, request: AuthRequest): void {
  const message = addToAnswer(session, {
    role: 'auth-request',
    content: `${DESCRIPTIONS[request.type]} ${request.sourceName}`,
    authRequestId: request.requestId,
    authRequestType: request.type,
    authSourceSlug: request.sourceSlug,
    authSourceName: request.sourceName,
    authSourceUrl: request.sourceUrl,
    authStatus: 'pending',
    ...(request.type === 'credential' && {
      authCredentialMode: request.mode,
      authLabels: request.labels,
      authDescription: request.description,
      authHint: request.hint,
      authHeaderName: request.headerName,
      authHeaderNames: request.headerNames,
      authPasswordRequired: request.passwordRequired,
    }),
  });
  session.tell({ type: 'auth_request', message, request });
  persistSession(session);
}

/** Starts the sign-in in the browser. */
export async function startSessionOAuth(
  session: ManagedSession,
  requestId: string,
  sendMessage: SendMessage,
): Promise<void> {
  const request = await findRequest(session, requestId);
  // A credential request is answered through its form, so it stays pending here.
  if (!request || request.authRequestType === 'credential') return;
  const context = { sessionId: session.id, deeplinkScheme: DEEPLINK_SCHEME };
  const outcome = await signIn(session, request, (source) =>
    getSourceCredentialManager().authenticate(source, undefined, context),
  );
  // Without an outcome the server has changed, and the request stays pending for another try.
  if (outcome) await completeAuthRequest(session, request, outcome, sendMessage);
}

/** Handles a form that the user has filled in or cancelled. Returns false when the request is no longer open. */
export async function handleCredentialInput(
  session: ManagedSession,
  requestId: string,
  response: CredentialResponse,
  sendMessage: SendMessage,
): Promise<boolean> {
  const request = await findRequest(session, requestId);
  // A sign-in in the browser has no form to fill in, but the user can cancel it in the same way.
  if (!request || (request.authRequestType !== 'credential' && !response.cancelled)) return false;
  // Cancelling skips signIn, so it works even if the source is missing or its server has changed.
  const outcome = response.cancelled
    ? { success: false, cancelled: true }
    : await signIn(session, request, (source) => storeCredential(source, request, response));
  if (outcome) await completeAuthRequest(session, request, outcome, sendMessage);
  // Also true when the address has changed and nothing was stored, because the request is still
  // open then.
  return true;
}

/**
 * Finds a request that can still be answered. The messages are loaded first, because after a
 * restart they may not be in memory yet. An unknown id and a request that already has an outcome
 * both give undefined.
 */
async function findRequest(session: ManagedSession, requestId: string): Promise<Message | undefined> {
  await ensureMessagesLoaded(session);
  const request = session.messages.find((message) => message.authRequestId === requestId);
  if (request?.authStatus === 'pending') return request;
  log.warn(`Session ${session.id} does not wait for the sign-in ${requestId}`);
  return undefined;
}

/**
 * Returns null when the source's server has changed since the request. The user is then asked again, with the new
 * address.
 */
async function signIn(
  session: ManagedSession,
  request: Message,
  run: (source: LoadedSource) => Promise<AuthResult>,
): Promise<AuthResult | null> {
  const { authSourceSlug: slug = '', authSourceUrl: shownAddress = '' } = request;
  try {
    const source = loadSource(session.workspace.rootPath, slug);
    if (!source) return { success: false, error: `Source ${slug} not found` };
    const server = getServerUrl(source.config);
    const isShown = URL.canParse(shownAddress) && new URL(shownAddress).origin === server?.origin;
    // A source without a server address has nothing to compare, so it goes ahead. The await keeps
    // a rejection inside this try, where it becomes a failed outcome; without it, the request
    // would stay pending and the agent would hear nothing.
    if (!server || isShown) return await run(source);
    showNewAddress(session, request, getServerAddress(source.config));
    return null;
  } catch (error) {
    log.error(`The sign-in to ${slug} failed:`, error);
    return { success: false, error: reasonOf(error) };
  }
}

/**
 * Puts the new address into the request, so that the next try passes the comparison in signIn. The
 * status stays pending, and the error is replaced when the request is completed.
 */
function showNewAddress(session: ManagedSession, request: Message, sourceUrl?: string): void {
  request.authSourceUrl = sourceUrl;
  request.authError = '接続先が変わったため、何も保存していません。接続先を確認して、もう一度お試しください。';
  persistSession(session);
  const { authRequestId: requestId = '', authError: error } = request;
  session.tell({ type: 'auth_address_changed', requestId, sourceUrl, error }, request);
}

/**
 * Turns the form's fields into the single string that is stored. Name and password, or several
 * headers, are packed as JSON; the other modes store the value as it is. The password may be
 * empty, so "ann" alone gives {"username":"ann","password":""}, but an empty name or value is
 * refused.
 */
async function storeCredential(
  source: LoadedSource,
  { authCredentialMode: mode }: Message,
  { value, username, password = '', headers }: CredentialResponse,
): Promise<AuthResult> {
  let secret = value;
  if (mode === 'basic') secret = username && JSON.stringify({ username, password });
  if (mode === 'multi-header') secret = headers && JSON.stringify(headers);
  if (!secret) return { success: false, error: 'The form was not filled in' };
  await getSourceCredentialManager().save(source, { value: secret });
  // Comes after the save, so that a source whose credential could not be stored is not marked as
  // authenticated.
  markSourceAuthenticated(source.workspaceRootPath, source.config.slug);
  return { success: true };
}

/**
 * Nothing is awaited between the check of the status and its change, so of two windows that answer
 * at the same time only the first completes the request.
 */
async function completeAuthRequest(
  session: ManagedSession,
  request: Message,
  outcome: AuthResult,
  sendMessage: SendMessage,
): Promise<void> {
  // The session was deleted in the meantime, or another window has answered the request.
  if (session.isDeleted || request.authStatus !== 'pending') return;
  const { success, cancelled, error, email, workspace } = outcome;
  const { authRequestId: requestId = '', authSourceSlug: slug = '' } = request;
  request.authStatus = success ? 'completed' : cancelled ? 'cancelled' : 'failed';
  // Also clears the note about a changed address when the sign-in succeeds, because error is then
  // undefined.
  request.authError = error;
  request.authEmail = email;
  request.authWorkspace = workspace;
  persistSession(session);
  session.tell({ type: 'auth_completed', requestId, success, cancelled, error }, request);
  if (success) {
    session.agent?.markSourceUnseen(slug);
    // Awaited before the message is sent, because the agent connects the session's enabled sources
    // at the start of a turn.
    await enableSource(session, slug);
  }
  // Not awaited, so that the window does not wait for the agent's answer.
  const notice = `${request.authSourceName} の認証結果をエージェントに伝えました。`;
  sendMessage(session, formatAuthResultMessage(slug, outcome), { notice }).catch((error: unknown) =>
    log.error(`Session ${session.id} does not hear of its sign-in:`, error),
  );
}

/**
 * The account and the place are added only if the provider has reported them. A key from a form
 * gives just "Authentication completed for shop. Credentials have been saved."
 */
function formatAuthResultMessage(slug: string, { success, cancelled, error, email, workspace }: AuthResult): string {
  if (cancelled) return `Authentication cancelled for ${slug}.`;
  if (!success) return `Authentication failed for ${slug}: ${error ?? 'Unknown error'}`;
  const account = email ? ` Signed in as ${email}.` : '';
  const place = workspace ? ` Connected to workspace: ${workspace}.` : '';
  return `Authentication completed for ${slug}.${account}${place} Credentials have been saved.`;
}
