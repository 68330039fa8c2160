import { useState } from 'react';
import { isResponseBuffering } from './hold-back.ts';
import type { AssistantTurn, ResponseContent } from './turn-utils.ts';

type TurnState = Pick<AssistantTurn, 'response' | 'activities' | 'isComplete'>;

interface ShownResponse {
  /** Changes when another text takes the place of this one. */
  id: number;
  response: ResponseContent;
}

/**
 * Returns the text that a turn's card shows. A text is held back until there is enough to read. Then it stays until the
 * next one is ready. So a comment can still be read while the tools after it run.
 */
export function useShownResponse(turn: TurnState): ShownResponse | undefined {
  const [shown, setShown] = useState<ShownResponse>();
  const next = nextShown(shown, turn);
  if (next !== shown) setShown(next);
  return next;
}

function nextShown(
  shown: ShownResponse | undefined,
  { response, activities, isComplete }: TurnState,
): ShownResponse | undefined {
  if (response === shown?.response) return shown;
  const isSameText = shown !== undefined && response?.text.startsWith(shown.response.text);
  if (response && (isSameText || !isResponseBuffering(response))) {
    return { id: isSameText ? shown.id : (shown?.id ?? 0) + 1, response };
  }
  if (isComplete) return undefined;
  if (response || !shown) return shown;
  const comment = activities.find(({ content }) => content?.startsWith(shown.response.text))?.content;
  if (!comment) return undefined;
  return shown.response.isStreaming ? { ...shown, response: { text: comment, isStreaming: false } } : shown;
}
