import { readFileSync } from 'node:fs';
import type { AbortReason, Message } from '@zorva-agent/core';
import type { AgentBackend, BackendConfig } from '@zorva-agent/shared/agent';
import { createLogger } from '@zorva-agent/shared/utils';
import { addToAnswer } from '../session/answer-messages.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { persistSession } from '../storage/persistence.ts';
import { changeStored } from '../storage/session-changes.ts';
import { addSignInRequest } from './sign-in-requests.ts';
import { activateSource } from './source-servers.ts';

type ConversationCallbacks = Pick<
  BackendConfig,
  'onSdkSessionIdUpdate' | 'onSdkSessionIdCleared' | 'getRecoveryMessages'
>;

const log = createLogger('session');

/** When the runtime has lost its conversation, a new one starts with this many of the last messages. */
const RECOVERED_MESSAGES = 6;

/**
 * Stores the id of the runtime's conversation. If the runtime loses that conversation, provides the last messages for a
 * new one.
 */
export function createConversationCallbacks(session: ManagedSession): ConversationCallbacks {
  return {
    onSdkSessionIdUpdate: (sdkSessionId) => void changeStored(session, { sdkSessionId }),
    onSdkSessionIdCleared: () => void changeStored(session, { sdkSessionId: undefined }),
    getRecoveryMessages: () => getRecoveryMessages(session),
  };
}

/**
 * The application writes these files too. So if one of them is damaged, a turn is blamed only if one of its tool calls
 * names the file.
 */
const OWN_FILES = ['config.json', 'preferences.json'];

/** Passes the agent's questions, plans and warnings on to the session. `listSessions` returns all sessions. */
export function connectAgent(
  session: ManagedSession,
  agent: AgentBackend,
  listSessions: () => ManagedSession[] = () => [],
): void {
  const pause = (reason: AbortReason) => {
    if (session.agent === agent) session.turn?.pause(reason);
  };
  const warn = (message: string) => {
    if (session.turn && session.agent === agent) addWarning(session, message);
  };

  agent.onPermissionRequest = (request) =>
    session.tell({ type: 'permission_request', request: { ...request, sessionId: session.id } });
  agent.onPermissionResolved = (requestId) => session.tell({ type: 'permission_resolved', requestId });
  agent.onSourceActivationRequest = (slug) => activateSource(session, agent, slug);
  agent.onPlanSubmitted = (planPath) => {
    if (addPlan(session, planPath)) pause('plan_submitted');
  };
  agent.onConfigValidationError = (file, errors) => {
    // The user has to know, because a source or skill with a damaged file disappears from the lists.
    if (hasSpoilt(session, file, listSessions())) warn(`設定ファイルに誤りがあります: ${file} (${errors.join(', ')})`);
  };
  agent.onFolderMissing = (folder) =>
    warn(
      `作業ディレクトリ ${folder} が見つからないため、セッション自身のフォルダで続けます。移動した場合は、新しい場所を選択してください。`,
    );
  agent.onSourceSilent = (name) =>
    warn(
      `ソース「${name}」が応答しないため、数分間は使用しません。テストするか設定を変更すると、すぐに使えるようになります。`,
    );
  agent.onSourceUnreachable = (name) =>
    warn(`ソース「${name}」に接続できません。接続できるようになると、次のメッセージから使用できます。`);
  agent.onAuthRequest = (request) => {
    addSignInRequest(session, request);
    pause('auth_request');
  };
}

/** Adds the plan to the conversation. Returns false when its file cannot be read. */
function addPlan(session: ManagedSession, planPath: string): boolean {
  let content: string;
  try {
    content = readFileSync(planPath, 'utf8');
  } catch (error) {
    log.error(`The plan of session ${session.id} cannot be read:`, error);
    return false;
  }
  const message = addToAnswer(session, { role: 'plan', content, planPath });
  session.lastMessageRole = 'plan';
  session.tell({ type: 'plan_submitted', message });
  persistSession(session);
  return true;
}

/**
 * Checks whether this session's agent may have damaged the file. Every agent reports every damaged file, so the
 * responsible turn has to be found. If a tool call of a running turn names the file, only that turn is responsible. If
 * no call names the file, any running turn may have damaged it with a script.
 */
function hasSpoilt(session: ManagedSession, file: string, sessions: ManagedSession[]): boolean {
  if (hasNamed(session, file)) return true;
  return !OWN_FILES.includes(file) && !sessions.some((other) => hasNamed(other, file));
}

/** Whether the input of a call in the running turn contains the names of the file and its folder. */
function hasNamed(session: ManagedSession, file: string): boolean {
  const names = file.split('/').slice(-2);
  return messagesOfTurn(session).some(({ toolInput }) => {
    const input = toolInput ? JSON.stringify(toolInput) : '';
    return names.every((name) => input.includes(name));
  });
}

function messagesOfTurn({ messages, turn }: ManagedSession): Message[] {
  return turn ? messages.slice(messages.findIndex(({ id }) => id === turn.outgoing.messageId) + 1) : [];
}

/** Adds a warning to the answer. Does nothing if the turn already has it, because each save of a damaged file repeats it. */
function addWarning(session: ManagedSession, message: string): void {
  if (messagesOfTurn(session).some(({ content }) => content === message)) return;
  const warning = addToAnswer(session, { role: 'info', infoLevel: 'warning', content: message });
  session.tell({ type: 'info', level: 'warning', message }, warning);
  persistSession(session);
}

/** Returns the last messages before the one that is being answered. */
function getRecoveryMessages({ messages, turn }: ManagedSession) {
  return messages
    .filter(({ id, isIntermediate, isQueued }) => !isIntermediate && !isQueued && id !== turn?.outgoing.messageId)
    .flatMap(({ role, content }) => (role === 'user' || role === 'assistant' ? [{ type: role, content }] : []))
    .slice(-RECOVERED_MESSAGES);
}
