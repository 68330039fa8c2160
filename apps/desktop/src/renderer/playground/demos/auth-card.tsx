/*
 * Feeds the chat's sign-in card with a made-up message. `AuthCard` passes its properties to
 * `createAuthMessage`, which fills the message fields, and renders the result with a fixed sample
 * session.
 */
import type { Message } from '@zorva-agent/core';
import { AuthRequestCard } from '@/components/chat/auth-request-card.tsx';
import { SESSION_ID } from '../samples/workspace.ts';

export const TOKEN_PAGE = 'https://code.example.com/settings/tokens';
export const SAMPLE_EMAIL = 'mika.harada@example.com';
export const KEY_REFUSED = 'Invalid API key. Please check and try again.';

export interface AuthCardProps {
  authType: Message['authRequestType'];
  authStatus: Message['authStatus'];
  sourceName: string;
  mode?: Message['authCredentialMode'];
  labels?: Message['authLabels'];
  description?: string;
  hint?: string;
  error?: string;
  email?: string;
  workspace?: string;
}

/** Shows the card that the application uses, with a message that is built from the given properties. */
export function AuthCard(props: AuthCardProps) {
  const message = createAuthMessage(props);
  // A new source name or mode changes the key and remounts the card, dropping its inner state; a
  // new status keeps it. `message.id` would not do as key, because it contains the current time
  // and could change on each render.
  return <AuthRequestCard key={`${message.authRequestId} ${props.mode}`} message={message} sessionId={SESSION_ID} />;
}

function createAuthMessage(request: AuthCardProps): Message {
  // A run of spaces becomes one hyphen: 'My  Source' gives 'my-source'. Other characters stay, and
  // the result also goes into the host name below.
  const slug = request.sourceName.toLowerCase().replace(/\s+/g, '-');
  const now = Date.now();
  return {
    id: `auth-${slug}-${now}`,
    role: 'auth-request',
    content: `Authentication required for ${request.sourceName}`,
    timestamp: now,
    authRequestId: `req-${slug}`,
    authRequestType: request.authType,
    authSourceSlug: slug,
    authSourceName: request.sourceName,
    authSourceUrl: `https://api.${slug}.example`,
    authStatus: request.authStatus,
    authCredentialMode: request.mode,
    authLabels: request.labels,
    authDescription: request.description,
    authHint: request.hint,
    authError: request.error,
    authEmail: request.email,
    authWorkspace: request.workspace,
  };
}
