/*
 * Starts a separate runtime for a single prompt, collects the text of the model's messages until
 * the result arrives, and closes the runtime again whatever happens.
 */
import { getResultError } from '../backend/events/index.ts';
import type { LlmQuery } from '../backend/types.ts';
import { mapSDKErrorToTypedError } from '../errors/index.ts';
import { getLastApiError } from '../interceptor/index.ts';
import { findRuntimeAccess, startClaudeRun, type RuntimeConnection } from './claude-run.ts';
import { buildSDKUserMessage } from './user-message.ts';

const TIME_LIMIT_MS = 5 * 60_000;
const ONLY_THE_TEXT = 'Reply with ONLY the requested text. No explanation.';

/**
 * Returns one answer of a model without tools or conversation. The query's token limit and temperature have no effect,
 * because the runtime chooses them itself.
 */
export async function getShortAnswer(
  { prompt, model, systemPrompt = ONLY_THE_TEXT, signal }: LlmQuery,
  connection: RuntimeConnection,
): Promise<string> {
  const run = await startClaudeRun({
    access: await findRuntimeAccess(connection),
    options: { model, systemPrompt, tools: [], maxTurns: 1, maxThinkingTokens: 0, persistSession: false },
  });
  run.send(buildSDKUserMessage([], prompt));
  // Ending the runtime also ends its messages, so after a timeout or an abort the loop stops and
  // the error at the end is thrown.
  const kill = () => run.kill();
  const timer = setTimeout(kill, TIME_LIMIT_MS);
  signal?.addEventListener('abort', kill);
  let answer = '';
  try {
    // A signal that was aborted before the listener was added does not fire again. The check is
    // inside the `try` so that the runtime is closed here too.
    signal?.throwIfAborted();
    for await (const message of run.messages) {
      const text = getResultError(message);
      if (text !== null) {
        throw new Error(mapSDKErrorToTypedError({ text, apiError: getLastApiError(run.id) }).message);
      }
      // Only a result completes the answer. Text collected before an early end is dropped.
      if (message.type === 'result') return answer.trim();
      if (message.type !== 'assistant') continue;
      for (const block of message.message.content) if (block.type === 'text') answer += block.text;
    }
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener('abort', kill);
    run.close();
  }
  throw new Error('The model was ended before it had answered');
}
