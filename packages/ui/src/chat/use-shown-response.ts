import { useState } from 'react';
import { isResponseBuffering } from './hold-back.ts';
import type { AssistantTurn, ResponseContent } from './turn-utils.ts';

interface ShownResponse {
  /** Changes when another text takes the place of this one. */
  id: number;
  response: ResponseContent;
}

/**
 * Returns the text that a turn's card shows. A text is held back until there is enough to read. Then it stays until the
 * next one is ready. So a comment can still be read while the tools after it run.
 */
export function useShownResponse({ response, isComplete }: AssistantState): ShownResponse | undefined {
  const [shown, setShown] = useState<ShownResponse>();
  const next = nextShown(shown, response, isComplete);
  if (next !== shown) setShown(next);
  return next;
}

type AssistantState = Pick<AssistantTurn, 'response' | 'isComplete'>;

function nextShown(
  shown: ShownResponse | undefined,
  response: ResponseContent | undefined,
  isComplete: boolean,
): ShownResponse | undefined {
  if (response === shown?.response) return shown;
  const isSameText = shown !== undefined && response?.text.startsWith(shown.response.text);
  if (response && (isSameText || !isResponseBuffering(response))) {
    return { id: isSameText ? shown.id : (shown?.id ?? 0) + 1, response };
  }
  if (isComplete) return undefined;
  return shown?.response.isStreaming ? { ...shown, response: { ...shown.response, isStreaming: false } } : shown;
}
