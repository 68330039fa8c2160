import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { EventOfSession } from '@/event-processor/processor.ts';
import { store } from './store.ts';

/** An agent or a shell that goes on after its tool call has answered, and after its turn. */
export interface BackgroundTask {
  id: string;
  type: 'agent' | 'shell';
  toolUseId: string;
  /** When the page heard of it. */
  startTime: number;
  elapsedSeconds: number;
  intent?: string;
}

const NO_TASKS: BackgroundTask[] = [];

export const backgroundTasksAtomFamily = atomFamily((_sessionId: string) => atom(NO_TASKS));

/** In the answer that a tool gives as it goes into the background. */
const BACKGROUNDING_MARKER = /(?:agentId|shell_id):\s*[\w-]+|"backgroundTaskId":\s*"[\w-]+"/;

export function handleBackgroundTaskEvent(event: EventOfSession): void {
  store.set(backgroundTasksAtomFamily(event.sessionId), (tasks) => nextTasks(tasks, event));
}

/** Without an id: of every session. */
export function dropBackgroundTasks(sessionId?: string): void {
  for (const id of sessionId ? [sessionId] : backgroundTasksAtomFamily.getParams()) {
    store.set(backgroundTasksAtomFamily(id), NO_TASKS);
  }
}

function nextTasks(tasks: BackgroundTask[], event: EventOfSession): BackgroundTask[] {
  const without = (hasEnded: (task: BackgroundTask) => boolean) =>
    tasks.some(hasEnded) ? tasks.filter((task) => !hasEnded(task)) : tasks;
  switch (event.type) {
    case 'task_backgrounded':
    case 'shell_backgrounded': {
      const { toolUseId, intent } = event;
      if (tasks.some((task) => task.toolUseId === toolUseId)) return tasks;
      const kind =
        event.type === 'task_backgrounded'
          ? ({ type: 'agent', id: event.taskId } as const)
          : ({ type: 'shell', id: event.shellId } as const);
      return [...tasks, { ...kind, toolUseId, intent, startTime: Date.now(), elapsedSeconds: 0 }];
    }
    case 'task_progress': {
      const { toolUseId, elapsedSeconds } = event;
      return tasks.map((task) => (task.toolUseId === toolUseId ? { ...task, elapsedSeconds } : task));
    }
    case 'shell_killed':
      return without(({ id }) => id === event.shellId);
    case 'tool_result':
      return without(({ toolUseId }) => toolUseId === event.toolUseId && !BACKGROUNDING_MARKER.test(event.result));
    default:
      return tasks;
  }
}
