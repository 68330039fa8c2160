import { randomBytes } from 'node:crypto';
import type { Output } from './output.ts';
import type { Fields } from './request-body.ts';
import type { Answer, ToolCall, Turn, Usage } from './rules.ts';

/** How one API says things over HTTP. */
export interface Wire {
  /** Where it is asked for an answer, with POST. */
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
