import { isRecord, reasonOf } from '@zorva-agent/core/utils';
import { VIEWER_URL } from '@zorva-agent/shared/branding';
import { BLOCKED_ENV_VARS } from '@zorva-agent/shared/mcp';
import { loadSession } from '@zorva-agent/shared/sessions';
import { createLogger, createRedactor, joinRunning, shortenHomePaths, withoutSecrets } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import type { ShareResult } from '../../../shared/session-commands.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { flushSession } from '../storage/persistence.ts';
import { changeSession, showAsyncOperation } from '../storage/session-changes.ts';

const log = createLogger('session');

// The session viewer is a web service that shows a copy of a conversation to everybody who has its address.

const uploads = new Map<string, Promise<ShareResult>>();

/**
 * Uploads a copy. Sharing again creates a second copy and leaves the first one. But a request during an upload shares
 * its result, because the user could not revoke the first of two copies.
 */
export const shareToViewer = (session: ManagedSession) => joinRunning(uploads, session.id, () => uploadCopy(session));

function uploadCopy(session: ManagedSession): Promise<ShareResult> {
  return reportOutcome(session, async () => {
    const failure = 'Failed to upload session';
    const answer = await request('POST', '', failure, await readConversation(session));
    const copy = copySchema.safeParse(await answer.json().catch(() => undefined)); // can be a web page
    if (!copy.success) throw new Error(failure, { cause: copy.error });
    const { id: sharedId, url: sharedUrl } = copy.data;
    if (session.isDeleted) {
      // The session was deleted in the meantime, so nobody could revoke the share later. It is revoked here.
      await request('DELETE', pathOf(sharedId), 'Failed to revoke share');
      throw new Error('Session not found');
    }
    await changeSession(session, { type: 'session_shared', sharedUrl }, { sharedId });
    return sharedUrl;
  });
}

/** Replaces the uploaded copy with the current conversation. */
export async function updateShare(session: ManagedSession): Promise<ShareResult> {
  const { sharedId, sharedUrl } = session;
  if (!sharedId) return notShared;
  return reportOutcome(session, async () => {
    await request('PUT', pathOf(sharedId), 'Failed to update shared session', await readConversation(session));
    return sharedUrl;
  });
}

export async function revokeShare(session: ManagedSession): Promise<ShareResult> {
  const { sharedId } = session;
  if (!sharedId) return notShared;
  return reportOutcome(session, async () => {
    await request('DELETE', pathOf(sharedId), 'Failed to revoke share');
    await changeSession(session, { type: 'session_unshared' });
    return undefined;
  });
}

const notShared: ShareResult = { success: false, error: 'Session not shared' };

/** The address is opened in a browser, so only http and https are accepted. */
const copySchema = z.object({ id: z.string().min(1), url: z.url({ protocol: /^https?$/ }) });

function reportOutcome(session: ManagedSession, work: () => Promise<string | undefined>): Promise<ShareResult> {
  return showAsyncOperation(session, async () => {
    try {
      return { success: true, url: await work() };
    } catch (error) {
      log.error(`Sharing session ${session.id} failed:`, error);
      return { success: false, error: reasonOf(error) };
    }
  });
}

function pathOf(sharedId: string): string {
  return `/${encodeURIComponent(sharedId)}`;
}

async function request(method: string, path: string, failure: string, body?: string): Promise<Response> {
  if (!VIEWER_URL) throw new Error('共有先が設定されていないため、共有できません（TOLVAN_VIEWER_URL）。');
  const headers = body === undefined ? undefined : { 'Content-Type': 'application/json' };
  const answer = await fetch(`${VIEWER_URL}/s/api${path}`, { method, headers, body });
  if (answer.ok) return answer;
  const reason = answer.status === 413 ? 'Session file is too large to share' : failure;
  throw new Error(reason, { cause: `HTTP status ${answer.status}` });
}

/** Returns the session's file without keys, and without the path of the home folder, which contains the user's name. */
async function readConversation(session: ManagedSession): Promise<string> {
  await flushSession(session);
  const stored = loadSession(session.workspace.rootPath, session.id);
  if (!stored) throw new Error('Session file not found');
  // Also removes the keys in the application's own environment. A command may have printed them, and not every key can
  // be recognised by its form.
  const redact = createRedactor(BLOCKED_ENV_VARS.map((name) => process.env[name] ?? ''));
  const clean = (text: string) => withoutSecrets(redact(shortenHomePaths(text)));
  return JSON.stringify(stored, (_, value: unknown) => {
    if (typeof value === 'string') return clean(value);
    return isRecord(value)
      ? Object.fromEntries(Object.entries(value).map(([name, part]) => [clean(name), part]))
      : value;
  });
}
