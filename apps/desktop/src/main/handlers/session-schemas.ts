import { permissionMode } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import { flag, text, texts } from './arguments.ts';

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
