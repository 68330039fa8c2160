/*
 * Pins down which handlers and schema records the type checker accepts for a channel or a record.
 * The expectations concern types alone, so they take effect in a type check and not when the
 * callbacks run.
 */
import { expectTypeOf, test } from 'vitest';
import * as z from 'zod';
import type { IPC_CHANNELS } from '../../shared/channels.ts';
import type { SendMessageOptions } from '../../shared/session-commands.ts';
import { type FieldsOf, flag, taking, text, texts } from './arguments.ts';
import type { Handlers } from './types.ts';

test('a handler whose arguments differ from those of its channel does not compile', () => {
  type Cancel = Handlers[typeof IPC_CHANNELS.CANCEL_PROCESSING];
  expectTypeOf(taking([text, flag.optional()], () => {})).toExtend<Cancel>();
  expectTypeOf(taking([flag.optional(), text], () => {})).not.toExtend<Cancel>();
});

test('a schema that would drop a field does not compile', () => {
  const fields = { ultrathinkEnabled: flag, skillSlugs: texts, optimisticMessageId: text };
  expectTypeOf({ ...fields, badges: z.array(z.unknown()) }).toExtend<FieldsOf<SendMessageOptions>>();
  // Without `badges` the record lacks a key that `FieldsOf` demands, so it no longer fits.
  expectTypeOf(fields).not.toExtend<FieldsOf<SendMessageOptions>>();
});
