import { explainFailure } from '@zorva-agent/core/utils';
import { findPlanPath, planExecutionMessage } from '@zorva-agent/shared/mentions';
import { createMessage } from '@/event-processor/messages.ts';
import { extractBadges } from '@/lib/mentions.ts';
import type { ContentBadge, FileAttachment, Message, StoredAttachment } from '../../shared/types.ts';
import { type Draft, restoreDraft } from './drafts.ts';
import { dropUltrathink, sessionOptionsAtomFamily } from './session-options.ts';
import { getSession, getSessionMeta, updateSessionById, windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';
import { skillsAtom, sourcesAtom } from './workspace-data.ts';
import { windowWorkspaceSlugAtom } from './workspaces.ts';

/**
 * The texts and attachments of sent messages, by message id. They are kept until the main process has accepted or
 * refused the message, because a refused message returns to the composer.
 */
const unconfirmed = new Map<string, Draft>();
/** For each session id, a promise that resolves when the attachments of all earlier messages are stored. */
const storing = new Map<string, Promise<unknown>>();

/**
 * Shows the user's message and sends it. The agent's answer arrives as events. If the message cannot be sent, the
 * conversation shows the reason and the promise resolves to false. The caller must then put the text back into the
 * composer.
 */
export async function sendMessage(
  sessionId: string,
  text: string,
  attachments: FileAttachment[] = [],
  skillSlugs?: string[],
  givenBadges: ContentBadge[] = [],
): Promise<boolean> {
  const hasToWait = attachments.length > 0 || storing.has(sessionId);
  const files = hasToWait ? await storeInTurn(sessionId, attachments) : undefined;
  if (files?.length === 0 && !text.trim()) return false;
  const unstored = attachments.filter((attachment) => !files?.some(({ given }) => given === attachment));
  if (unstored.length > 0) restoreDraft(sessionId, { text: '', attachments: unstored });

  const { ultrathinkEnabled } = store.get(sessionOptionsAtomFamily(sessionId));
  const found = findBadges(text, givenBadges);
  const badges = found.length > 0 ? found : undefined;
  const stored = files?.map((file) => file.stored);
  const message = createMessage(getSession(sessionId)?.messages ?? [], {
    role: 'user',
    content: text,
    attachments: stored,
    badges,
    ultrathink: ultrathinkEnabled || undefined,
    isPending: true,
  });
  const wasProcessing = getSessionMeta(sessionId)?.isProcessing ?? false;
  updateSessionById(sessionId, ({ messages }) => ({
    messages: [...messages, message],
    isProcessing: true,
    lastMessageAt: message.timestamp,
  }));

  unconfirmed.set(message.id, { text, attachments });
  try {
    const options = { ultrathinkEnabled, skillSlugs, badges, optimisticMessageId: message.id };
    await window.appBridge.sendMessage(sessionId, text, files?.map(forAgent), stored, options);
  } catch (error) {
    console.error('Failed to send message:', error);
    unconfirmed.delete(message.id);
    updateSessionById(sessionId, ({ messages, isProcessing }) => ({
      messages: messages.filter(({ id }) => id !== message.id),
      isProcessing: isProcessing && wasProcessing,
    }));
    addNotice(sessionId, 'error', `Failed to send message: ${explainFailure(error)}`);
    return false;
  }
  dropUltrathink(sessionId);
  return true;
}

export function confirmMessage(messageId = ''): void {
  unconfirmed.delete(messageId);
}

/** Puts a message that the main process has refused back into the composer. */
export function takeBackMessage(sessionId: string, messageId = ''): void {
  const draft = unconfirmed.get(messageId);
  if (!draft) return;
  unconfirmed.delete(messageId);
  updateSessionById(sessionId, ({ messages }) => ({ messages: messages.filter(({ id }) => id !== messageId) }));
  restoreDraft(sessionId, draft);
}

interface StoredFile {
  given: FileAttachment;
  stored: StoredAttachment;
}

/**
 * Stores the attachments of a message. Waits first until the attachments of all earlier messages are stored, so that
 * messages are sent in the order in which the user wrote them.
 */
function storeInTurn(sessionId: string, attachments: FileAttachment[]): Promise<StoredFile[] | undefined> {
  const files: Promise<StoredFile[] | undefined> = Promise.resolve(storing.get(sessionId))
    .then(() => (attachments.length > 0 ? storeAttachments(sessionId, attachments) : undefined))
    .finally(() => storing.get(sessionId) === files && storing.delete(sessionId));
  storing.set(sessionId, files);
  return files;
}

/** Returns the attachments that could be stored. A warning in the conversation names the others. */
async function storeAttachments(sessionId: string, attachments: FileAttachment[]): Promise<StoredFile[]> {
  const results = await Promise.all(
    attachments.map(async (given) => {
      try {
        return { given, stored: await window.appBridge.storeAttachment(sessionId, given) };
      } catch (error) {
        console.warn(`Failed to store attachment "${given.name}":`, error);
        return null;
      }
    }),
  );
  const names = attachments.filter((_, index) => !results[index]).map(({ name }) => name);
  if (names.length > 0) {
    const warning = `⚠️ ${names.length} attachment(s) could not be stored and will not be sent: ${names.join(', ')}`;
    addNotice(sessionId, 'warning', warning);
  }
  return results.filter((result) => result !== null);
}

function forAgent({ given, stored: { storedPath, markdownPath, resizedBase64 } }: StoredFile) {
  return { ...given, storedPath, markdownPath, base64: resizedBase64 ?? given.base64 };
}

function addNotice(sessionId: string, role: Message['role'], content: string): void {
  updateSessionById(sessionId, ({ messages }) => ({
    messages: [...messages, createMessage(messages, { role, content })],
  }));
}

function findBadges(text: string, given: ContentBadge[]): ContentBadge[] {
  const slug = store.get(windowWorkspaceSlugAtom);
  const id = store.get(windowWorkspaceIdAtom);
  const mentions = slug && id ? extractBadges(text, store.get(skillsAtom), store.get(sourcesAtom), { id, slug }) : [];
  const badges = [...given, ...mentions];

  const [command] = /^\/compact(?=\s|$)/i.exec(text) ?? [];
  if (command) badges.unshift({ type: 'command', label: 'Compact', rawText: command, start: 0, end: command.length });

  const path = findPlanPath(text);
  if (path) badges.push(...(planExecutionMessage(path).badges ?? []));
  return badges;
}
