import type { Message, MessageCreateParamsNonStreaming } from '@anthropic-ai/sdk/resources/messages';
import { reasonOf } from '@zorva-agent/core/utils';
import { withoutSecrets } from '../../utils/index.ts';
import type { ContentBlock } from './attachments.ts';
import type { CallLlmInput } from './input.ts';

const DEFAULT_MAX_TOKENS = 4096;
const DEFAULT_THINKING_BUDGET = 10_000;
const OUTPUT_TOOL = 'structured_output';

/** The first entry that matches the status and the error text is used. */
const HINTS: { statuses: number[]; words?: RegExp; hint: string }[] = [
  {
    statuses: [400],
    words: /thinking/,
    hint: '\nThinking mode issue. Try:\n- Use a supported model (Sonnet or Opus)\n- Reduce thinkingBudget\n- Remove thinking=true for this task',
  },
  {
    statuses: [400],
    words: /content|image/,
    hint: '\nContent issue. Try:\n- Reduce attachment sizes with line ranges\n- Check file encodings (UTF-8 required)\n- Verify image format is supported (png, jpg, gif, webp)',
  },
  {
    statuses: [400],
    words: /tool/,
    hint: '\nTool/schema issue. Try:\n- Simplify outputSchema\n- Use a predefined outputFormat instead',
  },
  {
    statuses: [401],
    hint: '\nAuthentication failed.\n- Check API key is valid and not expired\n- Verify the key has not been revoked',
  },
  { statuses: [403], hint: '\nAccess denied.\n- Check API key permissions\n- Verify model access on your plan' },
  {
    statuses: [429],
    hint: '\nRate limited.\n- Reduce parallel call_llm calls\n- Wait a few seconds before retrying\n- Consider using a smaller model',
  },
  { statuses: [500, 502, 503], hint: '\nAPI temporarily unavailable.\n- Retry in a few seconds' },
  { statuses: [529], hint: '\nAPI overloaded.\n- Retry with exponential backoff\n- Reduce parallel calls' },
];

export interface ApiAccess {
  apiKey: string;
  /** Absent means the provider's own address. */
  baseUrl?: string;
}

/** A call whose options were checked. `content` contains the attached files, followed by the prompt. */
export interface PreparedCall extends Pick<
  CallLlmInput,
  'systemPrompt' | 'maxTokens' | 'temperature' | 'thinking' | 'thinkingBudget' | 'outputSchema'
> {
  model: string;
  content: ContentBlock[];
}

export async function askMessagesApi(call: PreparedCall, access: ApiAccess, signal: AbortSignal): Promise<string> {
  // Loaded here and not at the start of the application, because loading it takes a while.
  const { Anthropic, APIConnectionError, APIError } = await import('@anthropic-ai/sdk');
  // Sets every option, because the client reads missing ones from the environment, which may contain another account or
  // address.
  const client = new Anthropic({ apiKey: access.apiKey, authToken: null, baseURL: access.baseUrl ?? null });
  let message: Message;
  try {
    // Streams the answer, because the client would otherwise refuse to wait for a long one.
    message = await client.messages.stream(buildRequest(call), { signal }).finalMessage();
  } catch (cause) {
    const reason = withoutSecrets(reasonOf(cause).replaceAll(access.apiKey, '[REDACTED]'));
    const status: unknown = cause instanceof APIError && cause.status;
    throw new Error(describeFailure(reason, status, cause instanceof APIConnectionError), { cause });
  }
  return readAnswer(message, call);
}

function buildRequest(call: PreparedCall): MessageCreateParamsNonStreaming {
  const { maxTokens = DEFAULT_MAX_TOKENS, thinkingBudget = DEFAULT_THINKING_BUDGET, outputSchema } = call;
  const description = 'Output structured data matching the required schema';
  return {
    model: call.model,
    messages: [{ role: 'user', content: call.content }],
    system: call.systemPrompt || undefined,
    max_tokens: maxTokens,
    temperature: call.temperature,
    ...(call.thinking && {
      thinking: { type: 'enabled', budget_tokens: thinkingBudget },
      max_tokens: thinkingBudget + maxTokens,
      temperature: 1,
    }),
    ...(outputSchema && {
      tools: [{ name: OUTPUT_TOOL, description, input_schema: outputSchema }],
      tool_choice: { type: 'tool', name: OUTPUT_TOOL },
    }),
  };
}

function readAnswer({ content, stop_reason }: Message, { outputSchema, thinking }: PreparedCall): string {
  if (outputSchema) {
    const output = content.find((block) => block.type === 'tool_use');
    if (!output) {
      throw new Error('Structured output expected but model did not return tool_use block. Try rephrasing the prompt.');
    }
    // The client completes JSON that was cut off, so a partial answer would look complete.
    if (stop_reason === 'max_tokens') throw new Error('Structured output was cut off. Increase maxTokens.');
    return JSON.stringify(output.input, null, 2);
  }
  const texts = content.flatMap((block) => (block.type === 'text' ? [block.text] : []));
  if (!thinking) return texts.join('\n');
  const thought = content.find((block) => block.type === 'thinking');
  const answer = [thought && `<thinking>\n${thought.thinking}\n</thinking>`, texts[0]].filter(Boolean).join('\n\n');
  if (answer) return answer;
  throw new Error('Thinking mode returned no content. Try increasing thinkingBudget or simplifying the task.');
}

function describeFailure(reason: string, status: unknown, isUnreachable: boolean): string {
  if (typeof status === 'number') {
    const found = HINTS.find(({ statuses, words }) => statuses.includes(status) && (words?.test(reason) ?? true));
    return `API Error (${status}): ${reason}${found?.hint ?? ''}`;
  }
  return isUnreachable || /fetch|network|terminated/.test(reason)
    ? `Network error: ${reason}\n\nCheck internet connection and try again.`
    : `Unexpected error: ${reason}`;
}
