import type { Message } from '@zorva-agent/core';
import { groupMessagesByTurn, type Turn } from '@zorva-agent/ui/chat/turn-utils.ts';
import { hasSameFields } from '@zorva-agent/ui/lib/has-same-fields.ts';

/** Identifies a turn. The `turnId` is not enough, because several of the agent's turns can share it. */
export function getTurnKey(turn: Turn): string {
  if (turn.type === 'assistant') return `turn-${turn.turnId}-${turn.timestamp}`;
  return `${turn.type === 'auth-request' ? 'auth' : turn.type}-${turn.message.id}`;
}

/**
 * Groups the messages of a growing conversation. Only the messages after the last unchanged user message are grouped
 * again. Turns and rows with the same content stay the same objects, so that they are not redrawn.
 */
export function createTurnGrouper(): (messages: readonly Message[], isWorking?: boolean) => Turn[] {
  let known: Message[] = [];
  let turns: Turn[] = [];
  let wasWorking: boolean | undefined;
  return (messages, isWorking) => {
    const sorted = messages.toSorted((a, b) => a.timestamp - b.timestamp);
    let unchanged = 0;
    while (unchanged < sorted.length && sorted[unchanged] === known[unchanged]) unchanged++;
    if (unchanged === sorted.length && unchanged === known.length && isWorking === wasWorking) return turns;

    let from = unchanged - 1;
    while (from >= 0 && sorted[from]?.role !== 'user') from--;
    const kept = from < 0 ? 0 : turns.findLastIndex((turn) => turn.type === 'user' && turn.message === sorted[from]);
    const before = new Map(turns.slice(kept).map((turn) => [getTurnKey(turn), turn]));
    const tail = groupMessagesByTurn(sorted.slice(Math.max(0, from)), isWorking);
    turns = turns.slice(0, kept).concat(tail.map((turn) => keepUnchanged(turn, before.get(getTurnKey(turn)))));
    known = sorted;
    wasWorking = isWorking;
    return turns;
  };
}

function keepUnchanged(turn: Turn, before: Turn | undefined): Turn {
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
