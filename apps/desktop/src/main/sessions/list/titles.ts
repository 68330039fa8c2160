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
import { changeSession, changeStored, showAsyncOperation } from '../storage/session-changes.ts';
import { getLastAnswer } from './read-state.ts';

const log = createLogger('session');

// A new session is first named after its first message. Then the agent is asked for a better title.

/** Creates an agent for one short task, on the session's connection. The caller must dispose it. */
export type CreateHeadlessAgent = (session: ManagedSession) => Promise<AgentBackend>;

const TITLE_LENGTH = 50;

/** Names a session after its first message. Does nothing if it already has a name or more messages. */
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

/** Returns the title that is shown until the agent has found a better one. */
export function titleFromMessage(text: string, badges: readonly ContentBadge[] = []): string {
  const withLabels = badges
    .filter(({ rawText, label }) => rawText && label)
    .reduce((named, { type, rawText, label }) => {
      // The text of a "context" badge ends with line breaks, which the label replaces too. So a space is added between
      // the label and the user's words.
      return named.replace(rawText, () => (type === 'context' ? `${label} ` : label));
    }, text);
  const title = sanitizeForTitle(withLabels);
  return title.length <= TITLE_LENGTH ? title : `${cutText(title, TITLE_LENGTH)}…`;
}

/** Removes tags and mentions, and joins the lines. */
export function sanitizeForTitle(text: string): string {
  return stripAllMentions(withoutTags(text));
}

/**
 * Asks the agent for a title that fits the first message, while the first turn is running. A name that was set in the
 * meantime is kept. Never throws.
 */
export async function generateTitle(
  session: ManagedSession,
  message: string,
  createHeadlessAgent: CreateHeadlessAgent,
): Promise<void> {
  const { name } = session;
  // The turn is creating the session's agent. Waiting for it is cheaper than creating a second one.
  for (let tries = 0; tries < 10 && !session.agent; tries++) await sleep(100);
  if (session.isDeleted) return;
  try {
    const title = await askAgent(session, createHeadlessAgent, (agent) => agent.generateTitle(message));
    if (title && (await isStillNamed(session, name))) await changeTitle(session, title);
  } catch (error) {
    // The error is not shown to the user. If the agent does not work at all, the turn reports that.
    log.error(`Failed to name session ${session.id}:`, error);
  }
}

/** Asks the agent for a title that fits the latest messages. A name that was set in the meantime is kept. */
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
      if (!(await isStillNamed(session, name))) {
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

/** Asks the session's agent, or a temporary one if the session has none. */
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

/** Saves the session before the check, because a save also reads the name that another instance may have given it. */
async function isStillNamed(session: ManagedSession, name: string | undefined): Promise<boolean> {
  await changeStored(session, {});
  return session.name === name;
}

async function changeTitle(session: ManagedSession, title: string): Promise<void> {
  await changeSession(session, { type: 'title_generated', title });
}
