import { closeSync, existsSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import * as z from 'zod';
import { toToolCall, type ToolCall } from '../gate/tool-call.ts';
import { parseFields } from '../interceptor/fields.ts';

interface UnreportedCall {
  id: string;
  call: ToolCall;
  reason: string;
}

const callSchema = z.object({
  type: z.literal('function_call'),
  call_id: z.string(),
  name: z.string(),
  namespace: z.string().default(''),
  arguments: z.string(),
});
/** A call whose input is plain text, such as a patch. */
const textCallSchema = z.object({
  type: z.literal('custom_tool_call'),
  call_id: z.string(),
  name: z.string(),
  input: z.string(),
});
const resultSchema = z.object({
  type: z.enum(['function_call_output', 'custom_tool_call_output']),
  call_id: z.string(),
  output: z.unknown(),
});
const lineSchema = z.object({ payload: z.union([callSchema, textCallSchema, resultSchema]) });
const failureSchema = z.string().regex(/^(?:unsupported (?:custom tool )?call|apply_patch verification failed): /);

/**
 * Finds calls that have failed before they began: calls of tools that do not exist, for example because their source is
 * switched off, and patches that do not fit their file. Codex tells only the model about them, so they are read from the
 * file in which Codex stores the conversation.
 */
export class UnreportedCalls {
  readonly #file: string;
  /** The calls that have no result yet, by their ids. */
  readonly #calls = new Map<string, ToolCall>();
  #readBytes: number;

  constructor(file: string) {
    this.#file = file;
    this.#readBytes = existsSync(file) ? statSync(file).size : 0;
  }

  /** Returns the calls that were stored since the last call of this function. */
  findNew(): UnreportedCall[] {
    return this.#readNewLines().flatMap((line) => {
      const { payload } = lineSchema.safeParse(parseFields(line)).data ?? {};
      if (payload?.type === 'function_call') {
        const { call_id, namespace, name } = payload;
        this.#calls.set(
          call_id,
          toToolCall(namespace ? `${namespace}__${name}` : name, parseFields(payload.arguments)),
        );
      }
      if (payload?.type === 'custom_tool_call') {
        this.#calls.set(payload.call_id, toToolCall(payload.name, { command: payload.input }));
      }
      if (!payload || !('output' in payload)) return [];
      const { call_id: id, output } = payload;
      const call = this.#calls.get(id);
      this.#calls.delete(id);
      const reason = failureSchema.safeParse(output).data;
      return call && reason ? [{ id, call, reason }] : [];
    });
  }

  #readNewLines(): string[] {
    if (!existsSync(this.#file)) return [];
    const file = openSync(this.#file, 'r');
    try {
      const buffer = Buffer.alloc(Math.max(0, fstatSync(file).size - this.#readBytes));
      const length = readSync(file, buffer, { position: this.#readBytes });
      const end = buffer.subarray(0, length).lastIndexOf('\n') + 1; // the last line may still be incomplete
      this.#readBytes += end;
      return buffer.toString('utf8', 0, end).split('\n');
    } finally {
      closeSync(file);
    }
  }
}
