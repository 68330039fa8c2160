/*
 * Checks the app-server's messages at run time and derives the TypeScript types from the same
 * schemas. A notification enters through `readNotice`, which picks a schema by method and, for
 * item notices, a nested one by item type. Less important fields fall back to a default when
 * malformed, while a bad required field rejects the whole message. The schemas for threads, model
 * pages and hooks describe answers to requests and are exported for the callers to apply.
 */
import * as z from 'zod';
import { fileChangesSchema } from '../gate/tool-call.ts';

// The parts of the app-server's messages that the application reads.

const text = z.string();
/**
 * One element that is not a string empties the whole list, but the message around it stays valid.
 */
const texts = z.array(text).catch([]);
const record = z.record(text, z.unknown()).catch({});
/**
 * The literal type lets the union below choose a schema by `type`, and keeps each item's fields
 * distinct in the inferred types.
 */
const item = <Type extends string, Shape extends z.ZodRawShape>(type: Type, shape: Shape) =>
  z.object({ type: z.literal(type), id: text, status: text.optional(), ...shape });

/**
 * An item of a type that is not listed fails here, so `readNotice` drops the notice that carries
 * it.
 */
const itemSchema = z.discriminatedUnion('type', [
  item('userMessage', {}),
  item('agentMessage', { text, phase: text.nullish() }),
  item('reasoning', { summary: texts, content: texts }),
  item('commandExecution', {
    command: text,
    cwd: text,
    commandActions: z.array(z.object({ type: text, path: text.nullish() })).catch([]),
    aggregatedOutput: text.nullish(),
    exitCode: z.number().nullish(),
  }),
  item('fileChange', { changes: fileChangesSchema }),
  item('mcpToolCall', {
    server: text,
    tool: text,
    arguments: record,
    result: z.object({ content: z.array(z.unknown()) }).nullish(),
    error: z.object({ message: text }).nullish(),
  }),
  item('webSearch', { query: text }),
  item('imageView', { path: text }),
  item('collabAgentToolCall', {
    tool: text,
    prompt: text.nullish(),
    /** The answers of the sub-agents, by their threads. */
    agentsStates: z.record(text, z.object({ message: text.nullish() })).catch({}),
  }),
  item('contextCompaction', {}),
]);

/**
 * Malformed error details must not hide the failure itself, so a bad message gets a general text
 * and an unreadable `codexErrorInfo` becomes null.
 */
const turnErrorSchema = z.object({
  message: text.catch('An error occurred'),
  /** The cause, if `message` only says that Codex will repeat the request. */
  additionalDetails: text.nullish(),
  codexErrorInfo: z
    .union([text, z.record(text, z.object({ httpStatusCode: z.number().nullish() }))])
    .nullish()
    .catch(null),
});

/**
 * Takes several methods so that notices with the same fields, such as the three text deltas, share
 * one schema.
 */
const notice = <const Method extends string, Shape extends z.ZodRawShape>(methods: Method[], shape: Shape) =>
  z.object({ method: z.literal(methods), threadId: text.nullish(), ...shape });

const noticeSchema = z.discriminatedUnion('method', [
  notice(['turn/started'], { turn: z.object({ id: text }) }),
  notice(['turn/completed'], { turn: z.object({ status: text, error: turnErrorSchema.nullish() }) }),
  notice(['item/started'], { item: itemSchema }),
  notice(['item/completed'], { item: itemSchema }),
  notice(['item/agentMessage/delta', 'item/reasoning/summaryTextDelta', 'item/reasoning/textDelta'], {
    itemId: text,
    delta: text,
  }),
  notice(['item/commandExecution/outputDelta'], { itemId: text, delta: text }),
  notice(['item/mcpToolCall/progress'], { message: text }),
  notice(['turn/plan/updated'], { explanation: text.nullish(), plan: z.array(z.object({ step: text, status: text })) }),
  notice(['thread/tokenUsage/updated'], {
    tokenUsage: z.object({
      last: z.object({ inputTokens: z.number(), cachedInputTokens: z.number(), outputTokens: z.number() }),
      total: z.object({ totalTokens: z.number() }),
      modelContextWindow: z.number().nullish(),
    }),
  }),
  notice(['mcpServer/startupStatus/updated'], { name: text, status: text, error: text.nullish() }),
  notice(['error'], { turnId: text, error: turnErrorSchema, willRetry: z.boolean() }),
  notice(['configWarning'], { summary: text.nullish() }),
  notice(['windows/worldWritableWarning'], { samplePaths: texts, extraCount: z.number().catch(0) }),
]);

/**
 * Inferred from the parsed output, so a field with a fallback is always present here, while a
 * nullish one must still be checked.
 */
export type Item = z.infer<typeof itemSchema>;
export type Notice = z.infer<typeof noticeSchema>;
export type TurnError = z.infer<typeof turnErrorSchema>;

/** Returns undefined for notifications that the application does not use. */
export function readNotice(method: string, params: unknown): Notice | undefined {
  // `method` comes after the spread so that a field of the same name in the params cannot replace
  // it. Params that are not an object become `{}`, which passes only for a notice without required
  // fields, such as 'configWarning'.
  return noticeSchema.safeParse({ ...record.parse(params), method }).data;
}

export const threadSchema = z.object({
  thread: z.object({
    id: text,
    /** The file in which Codex stores the conversation. */
    path: text.nullish(),
  }),
});

/**
 * A model without `model` or `displayName` fails the whole page, while the other fields of a model
 * have fallbacks.
 */
export const modelPageSchema = z.object({
  data: z.array(
    z.object({
      model: text,
      displayName: text,
      description: text.catch(''),
      supportedReasoningEfforts: z.array(z.unknown()).catch([]),
      isDefault: z.boolean().catch(false),
    }),
  ),
  nextCursor: text.nullish(),
});

/**
 * `trustHook` finds the hook by `source`, writes `currentHash` under its `key`, and then reads
 * `trustStatus` again. None has a fallback, so an unexpected answer makes it throw.
 */
export const hookListSchema = z.object({
  data: z.array(
    z.object({ hooks: z.array(z.object({ key: text, source: text, currentHash: text, trustStatus: text })) }),
  ),
});
