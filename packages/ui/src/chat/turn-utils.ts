import { INTERRUPTION, type Message } from '@zorva-agent/core';
import { type ActivityItem, hasResult, type TodoItem, toolMessageToActivity } from '../tools/activity.ts';
import { readToolCall } from '../tools/tool-call.ts';

export type { ActivityItem, TodoItem };

export type Turn = UserTurn | SystemTurn | AuthRequestTurn | AssistantTurn;
export type UserTurn = MessageTurn<'user'>;
export type SystemTurn = MessageTurn<'system'>;
export type AuthRequestTurn = MessageTurn<'auth-request'>;

interface MessageTurn<Type> {
  type: Type;
  message: Message;
  timestamp: number;
}

/** The agent's activities, and the answer that follows them. */
export interface AssistantTurn {
  type: 'assistant';
  turnId: string;
  activities: ActivityItem[];
  response?: ResponseContent;
  intent?: string;
  isStreaming: boolean;
  isComplete: boolean;
  todos?: TodoItem[];
  timestamp: number;
}

export interface ResponseContent {
  /** The id of the message. It stays the same when the text becomes commentary. */
  id?: string;
  text: string;
  isStreaming: boolean;
  streamStartTime?: number;
  isPlan?: boolean;
}

const MAX_DEPTH = 10;

/**
 * Groups a session's messages into turns. If the last turn has no answer, its messages do not show whether the agent is
 * still working or the application was killed. So the caller says this with `isWorking`.
 */
export function groupMessagesByTurn(messages: readonly Message[], isWorking = true): Turn[] {
  const turns: Turn[] = [];
  let open: AssistantTurn | undefined;

  for (const message of noteCutAnswers(messages.toSorted((a, b) => a.timestamp - b.timestamp))) {
    const { role, timestamp } = message;
    if (open && message.statusType === 'compaction_complete') {
      completeCompaction(open, message);
    } else if (role === 'assistant' || role === 'tool' || role === 'plan' || role === 'status') {
      open ??= openTurn(message);
      addMessage(open, message);
      if (!open.isComplete) continue;
      turns.push(closeTurn(open));
      open = undefined;
    } else if (['user', 'auth-request', 'error', 'warning', 'info'].includes(role)) {
      if (open) turns.push(role === 'info' ? interruptTurn(open) : closeTurn({ ...open, isComplete: true }));
      open = undefined;
      turns.push({ type: role === 'user' || role === 'auth-request' ? role : 'system', message, timestamp });
    }
  }
  return open ? [...turns, closeTurn({ ...open, isComplete: !isWorking })] : turns;
}

/**
 * Adds the note "Response interrupted" to each answer during which the application was killed. If the user has stopped
 * an answer, the session already contains this note.
 */
function noteCutAnswers(messages: Message[]): Message[] {
  const noted: Message[] = [];
  let question: Message | undefined;
  const endAnswer = () => {
    if (!question?.isBeingAnswered) return;
    const { id, timestamp } = question;
    noted.push({ id: `${id}-cut`, role: 'info', content: INTERRUPTION, timestamp });
  };
  for (const message of messages) {
    if (message.role === 'user') {
      endAnswer();
      question = message;
    } else if (message.role === 'error' || message.content === INTERRUPTION) {
      question = undefined; // The message already says how the answer has ended.
    }
    noted.push(message);
  }
  endAnswer();
  return noted;
}

/** Moves the text that is still arriving to the turn's response, so that it can be read before it is complete. */
export function showArrivingText(turn: AssistantTurn): AssistantTurn {
  const text = turn.activities.findLast(
    ({ type, status, parentId, isReasoning }) =>
      // After a stop, the row has the status "error" until the agent has ended.
      type === 'intermediate' && status !== 'completed' && !parentId && !isReasoning,
  );
  if (!text || turn.response) return turn;
  const isStreaming = text.status === 'running';
  return {
    ...turn,
    activities: turn.activities.filter((activity) => activity !== text),
    response: { id: text.id, text: text.content ?? '', isStreaming, streamStartTime: text.timestamp },
  };
}

export function computeActivityDepths(activities: ActivityItem[]): void {
  const parentIds = new Map(activities.map(({ toolUseId, parentId }) => [toolUseId, parentId]));
  for (const activity of activities) {
    activity.depth = 0;
    for (let id = activity.parentId; id && activity.depth < MAX_DEPTH; id = parentIds.get(id)) activity.depth++;
  }
}

export function extractLatestTodos(activities: ActivityItem[]): TodoItem[] | undefined {
  const [latest] = activities
    .filter(({ toolName, status, content }) => toolName === 'TodoWrite' && status === 'completed' && content)
    .sort((a, b) => b.timestamp - a.timestamp);
  const call = latest && readToolCall(latest);
  return call?.kind === 'todos' ? call.todos : undefined;
}

function openTurn({ id, role, turnId, toolIntent, timestamp, isPending }: Message): AssistantTurn {
  return {
    type: 'assistant',
    turnId: role === 'status' ? id : turnId || id,
    activities: [],
    intent: role === 'tool' ? toolIntent : undefined,
    isStreaming: role === 'status' || Boolean(isPending),
    isComplete: false,
    timestamp,
  };
}

function addMessage(turn: AssistantTurn, message: Message): void {
  const { id, role, content, timestamp, isPending, isStreaming = false } = message;
  const row = { id, content, timestamp, depth: 0 };
  if (role === 'tool') {
    turn.activities.push(toolMessageToActivity(message));
    turn.isStreaming = !hasResult(message);
  } else if (role === 'status') {
    turn.activities.push({ ...row, type: 'status', status: 'running', statusType: message.statusType });
  } else if (role === 'plan') {
    turn.activities.push({ ...row, type: 'plan', status: 'completed', displayName: 'Plan' });
    turn.isStreaming = false;
    turn.isComplete = true;
  } else if (message.isIntermediate || isPending) {
    // While a text is still arriving, it counts as commentary, because the agent may continue with a tool call after
    // it. `showArrivingText` moves it to the response.
    turn.activities.push({
      ...row,
      type: 'intermediate',
      status: isPending ? 'running' : 'completed',
      parentId: message.parentToolUseId,
      isReasoning: message.isReasoning,
    });
    turn.isStreaming = Boolean(isPending) || (isStreaming && turn.isStreaming);
  } else {
    turn.response = { id, text: content, isStreaming, streamStartTime: isStreaming ? timestamp : undefined };
    turn.isStreaming = isStreaming;
    turn.isComplete = !isStreaming;
  }
}

/** Shows the end of a compaction as a row of the turn, because the agent continues its work. */
function completeCompaction({ activities }: AssistantTurn, { id, content, timestamp }: Message): void {
  const row = activities.find(({ statusType, status }) => statusType === 'compacting' && status === 'running');
  if (row) Object.assign(row, { status: 'completed', content });
  else activities.push({ id, type: 'status', status: 'completed', content, timestamp, depth: 0 });
}

function closeTurn(turn: AssistantTurn): AssistantTurn {
  const { activities, isComplete } = turn;
  computeActivityDepths(activities);
  const response = turn.response ?? (isComplete ? lastCommentary(activities) : undefined);
  return { ...turn, response, todos: extractLatestTodos(activities) };
}

function interruptTurn(turn: AssistantTurn): AssistantTurn {
  const { activities, todos, ...closed } = closeTurn(turn);
  return {
    ...closed,
    activities: activities.map((row) =>
      row.status === 'running' ? { ...row, status: 'error', error: 'Interrupted' } : row,
    ),
    todos: todos?.map((todo) => (todo.status === 'in_progress' ? { ...todo, status: 'interrupted' } : todo)),
    isStreaming: false,
    isComplete: true,
  };
}

/**
 * Returns the agent's last commentary, which is shown as the answer of a turn that ended without one. After a plan, no
 * answer is expected.
 */
function lastCommentary(activities: ActivityItem[]): ResponseContent | undefined {
  if (activities.some(({ type }) => type === 'plan')) return undefined;
  const comment = activities.findLast(({ type, content }) => type === 'intermediate' && content);
  return comment?.content ? { id: comment.id, text: comment.content, isStreaming: false } : undefined;
}
