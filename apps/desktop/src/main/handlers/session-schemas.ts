/*
 * Describes with zod the values that the main process accepts when a page creates a session, sends
 * a message or answers a request for credentials. Each object is tied with `satisfies
 * FieldsOf<...>` to the TypeScript type of the same data, so the compiler compares the two. The
 * session handlers pass several of these schemas to `taking`. The attachment schemas grow out of
 * one shared set of fields and differ in which further fields they require.
 */
import type { ContentBadge, FileAttachment, StoredAttachment } from '@zorva-agent/core';
import type { SentAttachment } from '@zorva-agent/shared/agent';
import { permissionMode } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import type { CredentialResponse } from '../../shared/records.ts';
import type { SendMessageOptions } from '../../shared/session-commands.ts';
import type { CreateSessionOptions } from '../../shared/session.ts';
import { type FieldsOf, flag, text, texts } from './arguments.ts';

// The schemas for what pages send about sessions.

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
  } satisfies FieldsOf<CreateSessionOptions>)
  .partial();

/**
 * This is a plain set of fields and not a schema, so that it can be spread into several objects
 * which each add their own fields.
 */
const attachment = {
  type: z.enum(['image', 'text', 'pdf', 'office', 'unknown']),
  name: text,
  mimeType: text,
  size: z.number().min(0),
  thumbnailBase64: text.optional(),
};

/** The id of an attachment is also the name of its file. */
export const attachmentId = text.regex(/^[\w-]{1,100}$/);

/**
 * The id may be missing here, but an id that is present must match the pattern above.
 */
export const fileAttachment = z.object({
  ...attachment,
  id: attachmentId.optional(),
  path: text,
  base64: text.optional(),
  text: text.optional(),
} satisfies FieldsOf<FileAttachment>);

/**
 * Replaces the optional id by a required one. An attachment without an id passes `fileAttachment`
 * but fails here.
 */
export const draftAttachment = fileAttachment.extend({ id: attachmentId });

export const sentAttachment = z.object({
  ...fileAttachment.shape,
  storedPath: text.optional(),
  markdownPath: text.optional(),
} satisfies FieldsOf<SentAttachment>);

/**
 * Unlike the schemas above, this one accepts any text as the id and requires `storedPath`.
 */
export const storedAttachment = z.object({
  ...attachment,
  id: text,
  originalSize: z.number().optional(),
  storedPath: text,
  thumbnailPath: text.optional(),
  markdownPath: text.optional(),
  wasResized: flag,
  resizedBase64: text.optional(),
} satisfies FieldsOf<StoredAttachment>);

const badge = z.object({
  type: z.enum(['source', 'skill', 'file', 'folder', 'context', 'command']),
  label: text,
  rawText: text,
  iconDataUrl: text.optional(),
  filePath: text.optional(),
  start: z.number(),
  end: z.number(),
  collapsedLabel: text.optional(),
} satisfies FieldsOf<ContentBadge>);

/**
 * The options may all be missing, but `partial` does not reach into the list: a badge without
 * `start` or `label` still makes the whole value invalid.
 */
export const sendMessageOptions = z
  .object({
    ultrathinkEnabled: flag,
    skillSlugs: texts,
    badges: z.array(badge),
    optimisticMessageId: text,
  } satisfies FieldsOf<SendMessageOptions>)
  .partial();

/**
 * Fields for the secrets are optional, so a cancelled answer needs only `type` and `cancelled`.
 */
export const credentialResponse = z.object({
  type: z.literal('credential'),
  value: text.optional(),
  username: text.optional(),
  password: text.optional(),
  headers: z.record(text, text).optional(),
  cancelled: flag,
} satisfies FieldsOf<CredentialResponse>);
