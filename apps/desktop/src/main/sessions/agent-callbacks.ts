import { readFileSync } from 'node:fs';
import type { AbortReason } from '@zorva-agent/core';
import type { AgentBackend, BackendConfig } from '@zorva-agent/shared/agent';
import { createLogger } from '@zorva-agent/shared/utils';
import { addToAnswer } from './answer-messages.ts';
import type { ManagedSession, Turn } from './managed-session.ts';
import { persistSession } from './persistence.ts';
import { changeStored, sendUnlessDeleted } from './session-changes.ts';
import type { SessionRegistry } from './session-registry.ts';
import { addSignInRequest } from './sign-in-requests.ts';
import { activateSource } from './source-servers.ts';

/** Has the agent stop. The turn ends when it has. */
export type EndTurn = (session: ManagedSession, turn: Turn, reason: AbortReason) => void;

type ConversationCallbacks = Pick<
  BackendConfig,
  'onSdkSessionIdUpdate' | 'onSdkSessionIdCleared' | 'getRecoveryMessages'
>;

const log = createLogger('session');

/** So many messages are told to a new conversation that takes a lost one's place. */
const RECOVERED_MESSAGES = 6;

/** By these, the session finds the runtime's conversation again after a restart, and makes up for a lost one. */
export function createConversationCallbacks(session: ManagedSession): ConversationCallbacks {
  return {
    onSdkSessionIdUpdate: (sdkSessionId) => void changeStored(session, { sdkSessionId }),
    onSdkSessionIdCleared: () => void changeStored(session, { sdkSessionId: undefined }),
    getRecoveryMessages: () => getRecoveryMessages(session),
  };
}

/** Has the session hear of what its agent needs from the user. */
export function connectAgent(
  registry: SessionRegistry,
  session: ManagedSession,
  agent: AgentBackend,
  endTurn: EndTurn,
): void {
  /** The agent can only go on when the user has done something. */
  const pause = (reason: AbortReason) => {
    if (session.turn && session.agent === agent) endTurn(session, session.turn, reason);
  };

  agent.onPermissionRequest = (request) =>
    registry.sendEvent(session, { type: 'permission_request', request: { ...request, sessionId: session.id } });
  agent.onPermissionResolved = (requestId) =>
    sendUnlessDeleted(registry, session, { type: 'permission_resolved', requestId });
  agent.onSourceActivationRequest = (slug) => activateSource(registry, session, agent, slug);
  agent.onPlanSubmitted = (planPath) => {
    if (addPlan(registry, session, planPath)) pause('plan_submitted');
  };
  agent.onConfigValidationError = (file, errors) => {
    if (session.turn && session.agent === agent) addConfigWarning(registry, session, file, errors);
  };
  agent.onSourceSilent = (name) => {
    if (session.turn && session.agent === agent) addSilenceWarning(registry, session, name);
  };
  agent.onAuthRequest = (request) => {
    addSignInRequest(registry, session, request);
    pause('auth_request');
  };
}

/** Answers whether there is a plan to be read. */
function addPlan(registry: SessionRegistry, session: ManagedSession, planPath: string): boolean {
  let content: string;
  try {
    content = readFileSync(planPath, 'utf8');
  } catch (error) {
    log.error(`The plan of session ${session.id} cannot be read:`, error);
    return false;
  }
  const message = addToAnswer(registry, session, { role: 'plan', content, planPath });
  session.lastMessageRole = 'plan';
  registry.sendEvent(session, { type: 'plan_submitted', message });
  persistSession(session);
  return true;
}

/** In the middle of a turn a source or skill may leave without a word, when a command has spoilt its file. */
function addConfigWarning(registry: SessionRegistry, session: ManagedSession, file: string, errors: string[]): void {
  const message = `設定ファイルに誤りがあります: ${file} (${errors.join(', ')})`;
  // Each further save of the file tells the same.
  const start = session.messages.findIndex(({ id }) => id === session.turn?.outgoing.messageId);
  if (session.messages.slice(start + 1).some(({ content }) => content === message)) return;
  addWarning(registry, session, message);
}

function addSilenceWarning(registry: SessionRegistry, session: ManagedSession, name: string): void {
  const message = `ソース「${name}」が応答しないため、数分間は使用しません。テストするか設定を変更すると、すぐに使えるようになります。`;
  addWarning(registry, session, message);
}

function addWarning(registry: SessionRegistry, session: ManagedSession, message: string): void {
  const { timestamp } = addToAnswer(registry, session, { role: 'info', infoLevel: 'warning', content: message });
  registry.sendEvent(session, { type: 'info', level: 'warning', message, timestamp });
  persistSession(session);
}

/** What was said before the message that the agent is to answer now. */
function getRecoveryMessages({ messages, turn }: ManagedSession) {
  return messages
    .filter(({ id, isIntermediate, isQueued }) => !isIntermediate && !isQueued && id !== turn?.outgoing.messageId)
    .flatMap(({ role, content }) => (role === 'user' || role === 'assistant' ? [{ type: role, content }] : []))
    .slice(-RECOVERED_MESSAGES);
}
