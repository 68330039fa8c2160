import { randomUUID } from 'node:crypto';
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import * as z from 'zod';
import { atomicWriteFileSync } from '../utils/index.ts';
import { agentExists, getAgentsDir } from './storage.ts';

// The messages between the agents of a workspace. They are stored in one file, one per line, in the order in which they
// were sent.

const PRIORITIES = ['high', 'normal', 'low'] as const;

const messageShape = z.looseObject({
  id: z.string(),
  fromAgentSlug: z.string(),
  toAgentSlug: z.string(),
  type: z.enum(['request', 'response', 'notification', 'handoff']),
  subject: z.string(),
  body: z.string(),
  priority: z.enum(PRIORITIES),
  status: z.enum(['pending', 'delivered', 'processed']),
  replyToId: z.string().optional(),
  /** The number of messages in the chain of replies before this one. */
  chainDepth: z.number(),
  createdAt: z.number(),
  deliveredAt: z.number().optional(),
  processedAt: z.number().optional(),
});

export type AgentMessage = z.infer<typeof messageShape>;
export type AgentMessageType = AgentMessage['type'];
export type AgentMessagePriority = AgentMessage['priority'];
export type AgentMessageStatus = AgentMessage['status'];

type NewAgentMessage = Pick<AgentMessage, 'fromAgentSlug' | 'toAgentSlug' | 'type' | 'subject' | 'body'> &
  Partial<Pick<AgentMessage, 'priority' | 'replyToId'>>;

// These limits stop two agents that keep answering each other.
const MAX_CHAIN_DEPTH = 5;
const RATE_LIMIT_PER_PAIR_PER_HOUR = 10;
const RATE_LIMIT_WINDOW_MS = 3_600_000;
const BURST_LIMIT = 6;
const BURST_WINDOW_MS = 300_000;

const DAY_MS = 86_400_000;

export function getMessageQueuePath(workspaceId: string): string {
  return join(getAgentsDir(workspaceId), 'message-queue.jsonl');
}

/** Returns all messages of the workspace. Skips invalid lines of the file. */
export function loadMessages(workspaceId: string): AgentMessage[] {
  return parseQueue(readQueue(workspaceId));
}

/** Returns null and stores nothing if the message would exceed one of the limits above. */
export function sendMessage(workspaceId: string, options: NewAgentMessage): AgentMessage | null {
  const { fromAgentSlug, toAgentSlug, type, subject, body, priority = 'normal', replyToId } = options;
  const queue = readQueue(workspaceId);
  const messages = parseQueue(queue);
  const answered = messages.find(({ id }) => id === replyToId);
  const chainDepth = answered ? answered.chainDepth + 1 : 0;
  const now = Date.now();
  const ofPair = messages.filter(isBetween(fromAgentSlug, toAgentSlug));
  const sentWithin = (ms: number) => ofPair.filter(({ createdAt }) => createdAt > now - ms).length;
  if (chainDepth >= MAX_CHAIN_DEPTH) return null;
  if (sentWithin(RATE_LIMIT_WINDOW_MS) >= RATE_LIMIT_PER_PAIR_PER_HOUR) return null;
  if (sentWithin(BURST_WINDOW_MS) >= BURST_LIMIT) return null;

  const message: AgentMessage = {
    id: randomUUID(),
    fromAgentSlug,
    toAgentSlug,
    type,
    subject,
    body,
    priority,
    status: 'pending',
    replyToId,
    chainDepth,
    createdAt: now,
  };
  const isTorn = queue !== '' && !queue.endsWith('\n');
  mkdirSync(getAgentsDir(workspaceId), { recursive: true });
  appendFileSync(getMessageQueuePath(workspaceId), `${isTorn ? '\n' : ''}${toLine(message)}`);
  return message;
}

/** Returns the most urgent messages first, and the oldest first among equally urgent ones. */
export function getPendingMessages(workspaceId: string, agentSlug: string): AgentMessage[] {
  return loadMessages(workspaceId)
    .filter(({ toAgentSlug, status }) => toAgentSlug === agentSlug && status === 'pending')
    .toSorted((a, b) => PRIORITIES.indexOf(a.priority) - PRIORITIES.indexOf(b.priority) || a.createdAt - b.createdAt);
}

/** Returns the latest messages between two agents, the oldest first. */
export function getThread(workspaceId: string, slugA: string, slugB: string, limit = 20): AgentMessage[] {
  const thread = loadMessages(workspaceId).filter(isBetween(slugA, slugB));
  return limit > 0 ? thread.toSorted((a, b) => a.createdAt - b.createdAt).slice(-limit) : [];
}

export function markDelivered(workspaceId: string, ids: string | string[]): void {
  updateMessageStatus(workspaceId, ids, 'delivered', { deliveredAt: Date.now() });
}

export function markProcessed(workspaceId: string, ids: string | string[]): void {
  updateMessageStatus(workspaceId, ids, 'processed', { processedAt: Date.now() });
}

export function updateMessageStatus(
  workspaceId: string,
  ids: string | string[],
  status: AgentMessageStatus,
  extra: Pick<AgentMessage, 'deliveredAt' | 'processedAt'> = {},
): void {
  const changed = new Set([ids].flat());
  if (changed.size === 0) return;
  const change = (message: AgentMessage) => (changed.has(message.id) ? { ...message, status, ...extra } : message);
  writeQueue(workspaceId, loadMessages(workspaceId).map(change));
}

/**
 * Deletes old messages, and returns how many. Keeps every message that the receiving agent has not read yet, because
 * some agents rarely run.
 */
export function pruneOldMessages(workspaceId: string, maxAgeDays = 7): number {
  const messages = loadMessages(workspaceId);
  const oldest = Date.now() - maxAgeDays * DAY_MS;
  const kept = messages.filter(
    ({ createdAt, status, toAgentSlug }) =>
      createdAt > oldest || (status !== 'processed' && agentExists(workspaceId, toAgentSlug)),
  );
  if (kept.length < messages.length) writeQueue(workspaceId, kept);
  return messages.length - kept.length;
}

function isBetween(a: string, b: string) {
  return ({ fromAgentSlug: from, toAgentSlug: to }: AgentMessage) =>
    (from === a && to === b) || (from === b && to === a);
}

function readQueue(workspaceId: string): string {
  const file = getMessageQueuePath(workspaceId);
  return existsSync(file) ? readFileSync(file, 'utf8') : '';
}

function parseQueue(queue: string): AgentMessage[] {
  return queue.split('\n').flatMap((line) => {
    try {
      return [messageShape.parse(JSON.parse(line))];
    } catch {
      return []; // The line is empty, or incomplete after a crash.
    }
  });
}

function writeQueue(workspaceId: string, messages: AgentMessage[]): void {
  mkdirSync(getAgentsDir(workspaceId), { recursive: true });
  atomicWriteFileSync(getMessageQueuePath(workspaceId), messages.map(toLine).join(''));
}

function toLine(message: AgentMessage): string {
  return `${JSON.stringify(message)}\n`;
}
