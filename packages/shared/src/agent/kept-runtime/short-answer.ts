import type { LlmQuery } from '../backend/types.ts';
import { withTemporaryRuntime } from './runtime-process.ts';
import type { RuntimeKind } from './types.ts';
import { within } from './waiting.ts';

const TIME_LIMIT_MS = 30_000;
const ONLY_THE_TEXT = 'Reply with ONLY the requested text. No explanation.';

/**
 * Returns one answer of a model without tools, because the prompt can contain text from untrusted sources. Uses a
 * runtime of its own, which does not end with the session's runtime. Throws when the query fails or takes too long.
 */
export function getShortAnswer<Access>(
  kind: RuntimeKind<Access>,
  connectionSlug: string,
  { prompt, model, systemPrompt }: LlmQuery & { model: string },
  signal: AbortSignal,
): Promise<string> {
  const query = { prompt, model, systemPrompt: systemPrompt || ONLY_THE_TEXT };
  return withTemporaryRuntime(
    kind,
    connectionSlug,
    async (runtime) => {
      await within(TIME_LIMIT_MS, `${kind.name} did not start within 30s`, runtime.start());
      return (await within(TIME_LIMIT_MS, 'call_llm timed out after 30s', runtime.answer(query))).trim();
    },
    signal,
  );
}
