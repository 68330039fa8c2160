import { setTimeout as sleep } from 'node:timers/promises';
import type { ContentBadge, Message } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';
import type { AgentBackend } from '@zorva-agent/shared/agent';
import { stripAllMentions } from '@zorva-agent/shared/mentions';
import { withoutTags } from '@zorva-agent/shared/sessions';
import { createLogger, cutText } from '@zorva-agent/shared/utils';
import type { RefreshTitleResult } from '../../../shared/session-commands.ts';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { getLastAnswer } from './read-state.ts';
import { changeSession, showAsyncOperation } from '../storage/session-changes.ts';

const log = createLogger('session');

// A new session is named after its first message at once. A moment later, the agent gives it a better name.

/** Makes an agent for one short task, on the session's connection. The caller disposes it. */
export type CreateHeadlessAgent = (session: ManagedSession) => Promise<AgentBackend>;

const TITLE_LENGTH = 50;

/** Names a session when its first message has been added. Does nothing when it has a name, or more messages. */
export async function titleNewSession(
  session: ManagedSession,
  { content, badges }: Message,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<void> {
  if (session.name || session.messages.filter(({ role }) => role === 'user').length !== 1) return;
  const title = titleFromMessage(content, badges);
  await changeTitle(session, title);
  if (session.name === title) void generateTitle(session, content, createHeadlessAgent);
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

/**
 * Names the session by what its first message asks for, unless somebody names it meanwhile. Goes on beside the first turn,
 * and never fails.
 */
export async function generateTitle(
  session: ManagedSession,
  message: string,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<void> {
  const { name } = session;
  // The turn is making the session's agent at the same time. Wait for it, rather than make another.
  for (let tries = 0; tries < 10 && !session.agent; tries++) await sleep(100);
  if (session.isDeleted) return;
  try {
    const title = await askAgent(session, createHeadlessAgent, (agent) => agent.generateTitle(message));
    if (title && session.name === name) await changeTitle(session, title);
  } catch (error) {
    // Windows are not told. If the agent does not work at all, the turn reports it.
    log.error(`Failed to name session ${session.id}:`, error);
  }
}

/** Names the session by what its conversation has come to, unless somebody names it meanwhile. */
export async function refreshTitle(
  session: ManagedSession,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<RefreshTitleResult> {
  const { name } = session;
  await ensureMessagesLoaded(session);
  const userMessages = session.messages.filter(({ role }) => role === 'user').map(({ content }) => content);
  const lastAnswer = getLastAnswer(session.messages)?.content ?? '';
  if (userMessages.length === 0) return { success: false, error: 'No user messages to generate title from' };
  if (!session.agent && !session.llmConnection) return { success: false, error: 'No agent available' };

  return showAsyncOperation(session, async () => {
    session.tell({ type: 'title_regenerating', isRegenerating: true });
    try {
      const title = await askAgent(session, createHeadlessAgent, (agent) =>
        agent.regenerateTitle(userMessages.slice(-3), lastAnswer),
      );
      if (!title) throw new Error('Failed to generate title');
      if (session.name !== name) {
        session.tell({ type: 'title_regenerating', isRegenerating: false });
        return { success: true };
      }
      await changeTitle(session, title);
      return { success: true, title };
    } catch (error) {
      log.error(`Failed to name session ${session.id} anew:`, error);
      session.tell({ type: 'title_regenerating', isRegenerating: false });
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

async function changeTitle(session: ManagedSession, title: string): Promise<void> {
  await changeSession(session, { type: 'title_generated', title });
}
