import { randomBytes } from 'node:crypto';
import type { Output } from './output.ts';
import type { Fields } from './request-body.ts';
import type { Answer, ToolCall, Turn, Usage } from './rules.ts';

/** The HTTP format of one API. */
export interface Wire {
  /** The path of the POST requests that ask for an answer. */
  path: RegExp;
  read(body: Fields): Turn;
  write(output: Output, answer: Answer, turn: Turn): Promise<void>;
  errorBody(status: number, message: string): object;
}

export function newId(prefix: string): string {
  return `${prefix}_${randomBytes(12).toString('hex')}`;
}

export function toolCallsOf({ tool, tools = [] }: Answer): ToolCall[] {
  return tool ? [tool, ...tools] : tools;
}

export function usageOf(answer: Answer): Usage {
  return { input: 100, output: 20, cached: 0, ...answer.usage };
}
