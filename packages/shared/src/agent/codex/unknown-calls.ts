import { closeSync, existsSync, fstatSync, openSync, readSync, statSync } from 'node:fs';
import * as z from 'zod';
import { toToolCall, type ToolCall } from '../gate/tool-call.ts';

export interface UnknownCall {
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
const resultSchema = z.object({
  type: z.literal('function_call_output'),
  call_id: z.string(),
  output: z.string().startsWith('unsupported call: '),
});
const lineSchema = z.object({ payload: z.union([callSchema, resultSchema]) });

/**
 * Finds calls of tools that do not exist, for example because their source is switched off. Codex tells only the model
 * about them, so they are read from the file in which Codex stores the conversation.
 */
export class UnknownCalls {
  readonly #file: string;
  readonly #calls = new Map<string, ToolCall>();
  /** The part of the file that was already read, in bytes. */
  #read: number;

  constructor(file: string) {
    this.#file = file;
    this.#read = existsSync(file) ? statSync(file).size : 0;
  }

  /** Returns the calls that were stored since the last call of this function. */
  findNew(): UnknownCall[] {
    return this.#readNewLines().flatMap((line) => {
      const { payload } = lineSchema.safeParse(parse(line)).data ?? {};
      if (payload?.type === 'function_call') {
        const { call_id, namespace, name } = payload;
        this.#calls.set(call_id, toToolCall(namespace ? `${namespace}__${name}` : name, parse(payload.arguments)));
      }
      const call = payload?.type === 'function_call_output' && this.#calls.get(payload.call_id);
      return call ? [{ id: payload.call_id, call, reason: payload.output }] : [];
    });
  }

  #readNewLines(): string[] {
    if (!existsSync(this.#file)) return [];
    const file = openSync(this.#file, 'r');
    try {
      const buffer = Buffer.alloc(Math.max(0, fstatSync(file).size - this.#read));
      const length = readSync(file, buffer, { position: this.#read });
      const end = buffer.subarray(0, length).lastIndexOf('\n') + 1; // the last line may still be incomplete
      this.#read += end;
      return buffer.toString('utf8', 0, end).split('\n');
    } finally {
      closeSync(file);
    }
  }
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}
