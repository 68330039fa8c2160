import type * as z from 'zod';

/** Something that a model can call. It does not know whether it runs in the main process or in a program of its own. */
export interface Tool<Context, Input extends z.ZodObject = z.ZodObject> {
  name: string;
  /** What people read in place of the name. */
  displayName: string;
  description: string;
  input: Input;
  /** It changes nothing: a runtime runs several calls of such tools at once, and all others one after another. */
  isReadOnly?: boolean;
  /** It runs in every permission mode without a question. */
  isHarmless?: boolean;
  /** The signal fires when the user stops the model. Only the Claude runtime tells the id of the call. */
  run(context: Context, input: z.output<Input>, signal: AbortSignal, callId?: string): ToolAnswer | Promise<ToolAnswer>;
}

export interface ToolAnswer {
  text: string;
  isError?: boolean;
}

/** Lets `run` know the type of its input. */
export function defineTool<Context, Input extends z.ZodObject>(tool: Tool<Context, Input>): Tool<Context, Input> {
  return tool;
}

export function successResponse(text: string): ToolAnswer {
  return { text };
}

/** Some runtimes do not show the model that an answer is a failure, so its text says it. */
export function errorResponse(message: string): ToolAnswer {
  return { text: `[ERROR] ${message}`, isError: true };
}
