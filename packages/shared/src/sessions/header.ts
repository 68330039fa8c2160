import { join, relative } from 'node:path';
import type {
  SessionHeader,
  SessionPersistentFields,
  StoredMessage,
  StoredSession,
  TokenUsage,
} from '@zorva-agent/core';
import { isRecord, pathStartsWith } from '@zorva-agent/core/utils';
import { dropMentions } from '../mentions/index.ts';
import { cutText, expandPath, toPortablePath } from '../utils/index.ts';
import { permissionMode, thinkingLevel } from '../validation/index.ts';

// The header is the first line of a session file. It contains everything that the session list shows, so that the list
// never has to read a conversation.

/** A header as it is in the file. Its paths begin with "~", and old files have the status in `todoState`. */
export interface StoredHeader extends SessionHeader {
  todoState?: string;
}

type Check = (value: unknown) => boolean;

const isText: Check = (value) => typeof value === 'string';
const isNumber: Check = (value) => typeof value === 'number';
/** JavaScript has no dates much later than this. A single one would keep the windows from showing the whole list. */
const isTime: Check = (value) => typeof value === 'number' && Math.abs(value) < 8e15;
const isFlag: Check = (value) => typeof value === 'boolean';
/** The id must not begin with a hyphen, because a runtime gets it on its command line and would read it as an option. */
const isConversationId: Check = (value) => typeof value === 'string' && /^\w[\w-]*$/.test(value);
const areTexts: Check = (value) => Array.isArray(value) && value.every(isText);
const isOneOf =
  (...values: unknown[]): Check =>
  (value) =>
    values.includes(value);
const isRecordWith =
  (checks: Record<string, Check>): Check =>
  (value) =>
    isRecord(value) && Object.entries(checks).every(([key, isSound]) => isSound(value[key]));

// Hand-written checks, because every start reads thousands of headers, and a schema would double the time.

/** The types of the fields. The header contains the fields in this order. */
const PERSISTENT_FIELDS: Record<keyof SessionPersistentFields, Check> = {
  id: isText,
  workspaceRootPath: isText,
  sdkSessionId: isConversationId,
  createdAt: isTime,
  lastUsedAt: isTime,
  lastMessageAt: isTime,
  name: isText,
  isFlagged: isFlag,
  sessionStatus: isText,
  labels: areTexts,
  hidden: isFlag,
  lastReadMessageId: isText,
  hasUnread: isFlag,
  enabledSourceSlugs: areTexts,
  permissionMode: isOneOf(...permissionMode.options),
  workingDirectory: isText,
  model: isText,
  llmConnection: isText,
  connectionLocked: isFlag,
  thinkingLevel: isOneOf(...thinkingLevel.options),
  sharedUrl: isText,
  sharedId: isText,
  pendingPlanExecution: isRecordWith({ planPath: isText, awaitingCompaction: isFlag }),
  isArchived: isFlag,
  archivedAt: isTime,
  parentSessionId: isText,
  siblingOrder: isNumber,
  agentSlug: isText,
};

export const SESSION_PERSISTENT_FIELDS: readonly (keyof SessionPersistentFields)[] = Object.keys(
  PERSISTENT_FIELDS,
).filter((key): key is keyof SessionPersistentFields => key in PERSISTENT_FIELDS);

const lastMessageRoles = ['user', 'assistant', 'plan', 'tool', 'error'] as const;

const HEADER_FIELDS: Record<keyof StoredHeader, Check> = {
  ...PERSISTENT_FIELDS,
  messageCount: isNumber,
  lastMessageRole: isOneOf(...lastMessageRoles),
  preview: isText,
  tokenUsage: isRecordWith({
    inputTokens: isNumber,
    outputTokens: isNumber,
    totalTokens: isNumber,
    contextTokens: isNumber,
    costUsd: isNumber,
  }),
  lastFinalMessageId: isText,
  todoState: isText,
};

const headerChecks = Object.entries(HEADER_FIELDS);

/**
 * Checks the parsed first line of a session file and returns the same object. Removes damaged fields or gives them an
 * empty value, so that the session stays usable. Throws only if the id is missing.
 */
export function toStoredHeader(value: unknown): StoredHeader {
  if (!isHeader(value)) throw new Error('Not a session header');
  return value;
}

function isHeader(value: unknown): value is StoredHeader {
  if (!isRecord(value) || !isText(value.id)) return false;
  for (const [key, isSound] of headerChecks) {
    if (value[key] !== undefined && !isSound(value[key])) value[key] = undefined;
  }
  value.workspaceRootPath ??= '';
  value.createdAt ??= 0;
  value.lastUsedAt ??= 0;
  value.messageCount ??= 0;
  return true;
}

/** Returns the session's working directory. If the workspace was moved, a directory inside it is found in the new place. */
export function findWorkingDirectory(
  session: Pick<StoredHeader, 'workingDirectory' | 'workspaceRootPath'>,
  workspaceRoot: string,
): string | undefined {
  const folder = expandPath(session.workingDirectory);
  if (!folder) return undefined;
  const storedRoot = expandPath(session.workspaceRootPath);
  const isMoved = storedRoot && storedRoot !== workspaceRoot && pathStartsWith(folder, storedRoot);
  return isMoved ? join(workspaceRoot, relative(storedRoot, folder)) : folder;
}

/** Returns the persistent fields that have a value, in the order in which the header contains them. */
export function pickSessionFields(session: SessionPersistentFields): SessionPersistentFields;
export function pickSessionFields(session: SessionPersistentFields): Partial<SessionPersistentFields> {
  const fields: Partial<SessionPersistentFields> = {};
  for (const key of SESSION_PERSISTENT_FIELDS) copyField(session, fields, key);
  return fields;
}

export function createSessionHeader(session: StoredSession): SessionHeader {
  const { messages, tokenUsage } = session;
  const lastUsedAt = Date.now();
  return {
    ...pickSessionFields({
      ...session,
      workspaceRootPath: toPortablePath(session.workspaceRootPath),
      workingDirectory: toPortablePath(session.workingDirectory) || undefined,
      lastUsedAt,
    }),
    lastUsedAt,
    messageCount: messages.length,
    lastMessageRole: lastMessageRoles.find((role) => role === messages.at(-1)?.type),
    preview: extractPreview(messages),
    tokenUsage,
    lastFinalMessageId: messages.findLast(({ type, isIntermediate }) => type === 'assistant' && !isIntermediate)?.id,
  };
}

export function noTokensUsed(): TokenUsage {
  return { inputTokens: 0, outputTokens: 0, totalTokens: 0, contextTokens: 0, costUsd: 0 };
}

const PREVIEW_LENGTH = 150;

/** Returns the start of the user's first message, without tags and mentions. */
export function extractPreview(messages: readonly StoredMessage[]): string | undefined {
  const content = messages.find(({ type }) => type === 'user')?.content ?? '';
  const words = dropMentions(withoutTags(content))
    .trim()
    // Splits off only the first words, because the text may be a long pasted log.
    .split(/\s+/, PREVIEW_LENGTH)
    .join(' ');
  return cutText(words, PREVIEW_LENGTH) || undefined;
}

/** Removes all tags. Removes edit requests together with their content. */
export function withoutTags(text: string): string {
  return text.replace(/<edit_request>[^]*?(<\/edit_request>|$)/g, dropClosed).replace(/<[^>]+(>|$)/g, dropClosed);
}

/**
 * Returns the replacement for a matched tag: an empty text, or the unchanged tag if it is never closed. The patterns
 * above also match a tag that is never closed, up to the end of the text. Otherwise each "<" in a long text would start
 * another search through the rest of the text.
 */
function dropClosed(match: string, end: string): string {
  return end ? '' : match;
}

function copyField<Key extends keyof SessionPersistentFields>(
  from: SessionPersistentFields,
  to: Partial<SessionPersistentFields>,
  key: Key,
): void {
  if (from[key] !== undefined) to[key] = from[key];
}
