import type * as z from 'zod';

/** A function that a model can call. It works the same in the main process and in a process of its own. */
export interface Tool<Context, Input extends z.ZodObject = z.ZodObject> {
  name: string;
  /** The name that people see. */
  displayName: string;
  description: string;
  input: Input;
  /**
   * True if the tool changes nothing. A runtime may run such calls in parallel; it runs all others one after another.
   */
  isReadOnly?: boolean;
  /** True if the tool runs in every permission mode without asking. */
  isHarmless?: boolean;
  /** `signal` is aborted when the user stops the model. `callId` is set only for the Claude runtime. */
  run(context: Context, input: z.output<Input>, signal: AbortSignal, callId?: string): ToolAnswer | Promise<ToolAnswer>;
}

export interface ToolAnswer {
  text: string;
  isError?: boolean;
}

/** Returns the tool unchanged. Lets TypeScript infer the type of its input. */
export function defineTool<Context, Input extends z.ZodObject>(tool: Tool<Context, Input>): Tool<Context, Input> {
  return tool;
}

export function successResponse(text: string): ToolAnswer {
  return { text };
}

/** The text begins with "[ERROR]", because some runtimes do not tell the model that an answer is an error. */
export function errorResponse(message: string): ToolAnswer {
  return { text: `[ERROR] ${message}`, isError: true };
}
