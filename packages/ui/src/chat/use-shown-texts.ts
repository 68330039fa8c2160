import { useState } from 'react';
import { isResponseBuffering } from './hold-back.ts';
import type { ActivityItem, AssistantTurn, ResponseContent } from './turn-utils.ts';

export interface ShownText extends ResponseContent {
  isComment: boolean;
}

/**
 * Returns the texts that a turn's card shows, in the order in which they came. A comment stays when the next text
 * arrives, so that it can be read to its end. The caller calls `removeComments` when the turn is complete and nobody can
 * see them.
 */
export function useShownTexts({
  response,
  activities,
  isComplete,
}: Pick<AssistantTurn, 'response' | 'activities' | 'isComplete'>) {
  // Holds back the first words of a text. A text that was shown once is not hidden again.
  const [shownId, setShownId] = useState<string>();
  const id = response?.id ?? 'response';
  const isHeldBack = id !== shownId && isResponseBuffering(response);
  if (response && !isHeldBack && id !== shownId) setShownId(id);

  // The response that was left when the comments were removed. It becomes a comment itself if the turn is marked as
  // interrupted after that, and then it is still being read.
  const [leftId, setLeftId] = useState(isComplete ? id : undefined);
  if (leftId && !isComplete) setLeftId(undefined); // The turn has begun anew.

  // The last comment of a turn without an answer is also its response.
  const comments = activities.filter(
    (activity) => isComment(activity) && activity.id !== id && (!leftId || activity.id === leftId),
  );
  const texts = comments.map(({ id, content = '' }): ShownText => ({
    id,
    text: content,
    isStreaming: false,
    isComment: true,
  }));
  if (response && !isHeldBack) texts.push({ ...response, isComment: false });
  return { texts, isHeldBack, removeComments: () => setLeftId(id) };
}

function isComment({ type, status, content, parentId, isReasoning }: ActivityItem): boolean {
  return type === 'intermediate' && status === 'completed' && /\S/.test(content ?? '') && !parentId && !isReasoning;
}
