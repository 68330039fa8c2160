import { isRecord } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import type { SessionCommand } from '../../shared/session-commands.ts';
import { check, flag, permissionMode, text, texts, thinkingLevel } from './arguments.ts';

// The records that pages send about sessions. Fields that are not named here are dropped.

export const createSessionOptions = z
  .object({
    name: text,
    permissionMode,
    model: text,
    llmConnection: text,
    hidden: flag,
    sessionStatus: text,
    labels: texts,
    isFlagged: flag,
    enabledSourceSlugs: texts,
    agentSlug: text,
    workingDirectory: text,
    systemPromptPreset: text,
  })
  .partial();

const attachment = z.object({
  type: z.enum(['image', 'text', 'pdf', 'office', 'unknown']),
  name: text,
  mimeType: text,
  size: z.number().min(0),
  thumbnailBase64: text.optional(),
});

export const fileAttachment = attachment.extend({ path: text, base64: text.optional(), text: text.optional() });

export const sentAttachment = fileAttachment.extend({ storedPath: text.optional(), markdownPath: text.optional() });

export const storedAttachment = attachment.extend({
  id: text,
  originalSize: z.number().optional(),
  storedPath: text,
  thumbnailPath: text.optional(),
  markdownPath: text.optional(),
  wasResized: flag,
  resizedBase64: text.optional(),
});

const badge = z.object({
  type: z.enum(['source', 'skill', 'file', 'folder', 'context', 'command']),
  label: text,
  rawText: text,
  iconDataUrl: text.optional(),
  filePath: text.optional(),
  start: z.number(),
  end: z.number(),
  collapsedLabel: text.optional(),
});

export const sendMessageOptions = z
  .object({ ultrathinkEnabled: flag, skillSlugs: texts, badges: z.array(badge), optimisticMessageId: text })
  .partial();

export const credentialResponse = z.object({
  type: z.literal('credential'),
  value: text.optional(),
  username: text.optional(),
  password: text.optional(),
  headers: z.record(text, text).optional(),
  cancelled: flag,
});

type FieldsOf<Command> = { [Field in Exclude<keyof Command, 'type'>]-?: z.ZodType<Command[Field]> };

const COMMAND_FIELDS: { [Command in SessionCommand as Command['type']]: FieldsOf<Command> } = {
  flag: {},
  unflag: {},
  archive: {},
  unarchive: {},
  rename: { name: text },
  setSessionStatus: { state: text },
  setLabels: { labels: texts },
  markRead: {},
  markUnread: {},
  setActiveViewing: { workspaceId: text },
  setPermissionMode: { mode: permissionMode },
  setThinkingLevel: { level: thinkingLevel },
  setConnection: { connectionSlug: text },
  setSources: { sourceSlugs: texts },
  updateWorkingDirectory: { dir: text },
  showInFinder: {},
  copyPath: {},
  shareToViewer: {},
  updateShare: {},
  revokeShare: {},
  refreshTitle: {},
  startOAuth: { requestId: text },
  setPendingPlanExecution: { planPath: text },
  markCompactionComplete: {},
  clearPendingPlanExecution: {},
  getSessionFamily: {},
  updateSiblingOrder: { orderedSessionIds: texts },
  archiveCascade: {},
  deleteCascade: {},
};

export function assertSessionCommand(command: unknown): asserts command is SessionCommand {
  const known = isRecord(command) && Object.entries(COMMAND_FIELDS).find(([type]) => type === command.type);
  if (!known) throw new Error(`Unknown session command: ${JSON.stringify(command)}`);
  for (const [name, schema] of Object.entries<z.ZodType>(known[1])) check(schema, command[name]);
}
