import type { Message } from '@zorva-agent/core';
import { groupMessagesByTurn, type Turn } from '@zorva-agent/ui/chat/turn-utils.ts';
import { hasSameFields } from '@zorva-agent/ui/lib/has-same-fields.ts';

export type ChatTurn = Turn & {
  /** Stays the same as long as the turn exists. */
  turnKey: string;
};

/**
 * Groups the messages of a growing conversation. Only the messages after the last unchanged user message are grouped
 * again. Turns and rows with the same content stay the same objects, so that they are not redrawn.
 */
export function createTurnGrouper(): (messages: readonly Message[], isWorking?: boolean) => ChatTurn[] {
  let known: Message[] = [];
  let turns: ChatTurn[] = [];
  let wasWorking: boolean | undefined;
  return (messages, isWorking) => {
    const sorted = messages.toSorted((a, b) => a.timestamp - b.timestamp);
    let unchanged = 0;
    while (unchanged < sorted.length && sorted[unchanged] === known[unchanged]) unchanged++;
    if (unchanged === sorted.length && unchanged === known.length && isWorking === wasWorking) return turns;

    let from = unchanged - 1;
    while (from >= 0 && sorted[from]?.role !== 'user') from--;
    const kept = from < 0 ? 0 : turns.findLastIndex((turn) => turn.type === 'user' && turn.message === sorted[from]);
    const before = new Map(turns.slice(kept).map((turn) => [turn.turnKey, turn]));
    const tail = withKeys(groupMessagesByTurn(sorted.slice(Math.max(0, from)), isWorking));
    turns = turns.slice(0, kept).concat(tail.map((turn) => keepUnchanged(turn, before.get(turn.turnKey))));
    known = sorted;
    wasWorking = isWorking;
    return turns;
  };
}

/**
 * The agent's turns are counted from the user's message. Their ids and times cannot be the key, because they come from
 * the first message, which may change or disappear while the agent works.
 */
function withKeys(turns: Turn[]): ChatTurn[] {
  let question = '';
  let count = 0;
  return turns.map((turn) => {
    if (turn.type === 'assistant') return { ...turn, turnKey: `turn-${question}-${count++}` };
    if (turn.type === 'user') [question, count] = [turn.message.id, 0];
    return { ...turn, turnKey: `${turn.type}-${turn.message.id}` };
  });
}

function keepUnchanged(turn: ChatTurn, before: ChatTurn | undefined): ChatTurn {
  if (turn.type !== 'assistant' || before?.type !== 'assistant') return keepEqual(turn, before);
  const activities = turn.activities.map((activity, index) => keepEqual(activity, before.activities[index]));
  const todos = turn.todos?.map((todo, index) => keepEqual(todo, before.todos?.[index]));
  const shared = {
    ...turn,
    activities: keepEqual(activities, before.activities),
    response: turn.response && keepEqual(turn.response, before.response),
    todos: todos && keepEqual(todos, before.todos),
  };
  return keepEqual(shared, before);
}

function keepEqual<Value extends object>(value: Value, before: Value | undefined): Value {
  return before && hasSameFields(value, before) ? before : value;
}
