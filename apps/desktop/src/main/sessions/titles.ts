import type { ContentBadge, Message } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import type { AgentBackend } from '@zorva-agent/shared/agent';
import { stripAllMentions } from '@zorva-agent/shared/mentions';
import { withoutTags } from '@zorva-agent/shared/sessions';
import { createLogger, cutText } from '@zorva-agent/shared/utils';
import { setTimeout as sleep } from 'node:timers/promises';
import type { RefreshTitleResult } from '../../shared/session-commands.ts';
import { ensureMessagesLoaded } from './loading.ts';
import type { ManagedSession } from './managed-session.ts';
import { getLastAnswer } from './read-state.ts';
import { changeSession, sendUnlessDeleted, showAsyncOperation } from './session-changes.ts';
import type { SessionRegistry } from './session-registry.ts';

const log = createLogger('session');

// A session is named after its first message at once, and a moment later by the agent.

/** Makes an agent for one short task, on the session's connection. Who asked for it ends it. */
export type CreateHeadlessAgent = (session: ManagedSession) => Promise<AgentBackend>;

const TITLE_LENGTH = 50;

/** Names a session when its first message has been added. Does nothing when it has a name, or more messages. */
export async function titleNewSession(
  registry: SessionRegistry,
  session: ManagedSession,
  { content, badges }: Message,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<void> {
  if (session.name || session.messages.filter(({ role }) => role === 'user').length !== 1) return;
  await changeTitle(registry, session, titleFromMessage(content, badges));
  void generateTitle(registry, session, content, createHeadlessAgent);
}

/** The title until the agent has found a better one. */
export function titleFromMessage(text: string, badges: readonly ContentBadge[] = []): string {
  const withLabels = badges
    .filter(({ rawText, label }) => rawText && label)
    .reduce((named, { type, rawText, label }) => {
      // The line breaks between a hidden block and the user's words are part of the block.
      return named.replace(rawText, () => (type === 'context' ? `${label} ` : label));
    }, text);
  const title = sanitizeForTitle(withLabels);
  return title.length <= TITLE_LENGTH ? title : `${cutText(title, TITLE_LENGTH)}…`;
}

/** The text without tags and mentions, on one line. */
export function sanitizeForTitle(text: string): string {
  return stripAllMentions(withoutTags(text));
}

/** Names the session by what its first message asks for. Goes on beside the first turn, and never fails. */
export async function generateTitle(
  registry: SessionRegistry,
  session: ManagedSession,
  message: string,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<void> {
  // The turn is making the session's agent now.
  for (let tries = 0; tries < 10 && !session.agent; tries++) await sleep(100);
  if (session.isDeleted) return;
  try {
    const title = await askAgent(session, createHeadlessAgent, (agent) => agent.generateTitle(message));
    if (title) await changeTitle(registry, session, title);
  } catch (error) {
    // The windows hear nothing of it: what keeps the whole conversation from working, the turn reports.
    log.error(`Failed to name session ${session.id}:`, error);
  }
}

/** Names the session by what its conversation has come to. */
export async function refreshTitle(
  registry: SessionRegistry,
  session: ManagedSession,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<RefreshTitleResult> {
  await ensureMessagesLoaded(session);
  const userMessages = session.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  const lastAnswer = getLastAnswer(session.messages)?.content ?? '';
  if (userMessages.length === 0) return { success: false, error: 'No user messages to generate title from' };
  if (!session.agent && !session.llmConnection) return { success: false, error: 'No agent available' };

  return showAsyncOperation(registry, session, async () => {
    registry.sendEvent(session, { type: 'title_regenerating', isRegenerating: true });
    try {
      const title = await askAgent(session, createHeadlessAgent, (agent) =>
        agent.regenerateTitle(userMessages.slice(-3), lastAnswer),
      );
      if (!title) throw new Error('Failed to generate title');
      await changeTitle(registry, session, title);
      return { success: true, title };
    } catch (error) {
      log.error(`Failed to name session ${session.id} anew:`, error);
      sendUnlessDeleted(registry, session, { type: 'title_regenerating', isRegenerating: false });
      return { success: false, error: reasonOf(error) };
    }
  });
}

/** Asks the session's own agent, or one that is made for this question. */
async function askAgent(
  session: ManagedSession,
  createHeadlessAgent: CreateHeadlessAgent,
  ask: (agent: AgentBackend) => Promise<string | null>,
): Promise<string | null> {
  if (session.agent) return ask(session.agent);
  const agent = await createHeadlessAgent(session).catch((cause: unknown) => {
    throw new Error('Failed to create agent for title generation', { cause });
  });
  try {
    return await ask(agent);
  } finally {
    agent.dispose();
  }
}

async function changeTitle(registry: SessionRegistry, session: ManagedSession, title: string): Promise<void> {
  await changeSession(registry, session, { type: 'title_generated', title });
}
