import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentEvent, Message } from '@zorva-agent/core';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { createLogger, findProcessesWith, isProcessRunning } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { persistSession } from '../storage/persistence.ts';
import { getFinalOutput } from './task-output.ts';
import { finishTool, interruptTool } from './tool-events.ts';

// Commands and sub-agents that continue in the background after their tool call has returned. While they run, the
// call's message has the status "backgrounded". A command can continue after its turn, its runtime and the application
// have ended.

const log = createLogger('session');

const LOOK_INTERVAL_MS = 500;

/** How long to wait for a sub-agent's last text. */
const LAST_WORDS_LIMIT_MS = 3000;

/** How long a command may take to end after SIGTERM. */
const END_LIMIT_MS = 3000;

/** Calls whose processes are already being polled. */
const watched = new WeakSet<Message>();

/** Calls whose work has ended, but whose output may not be complete yet. */
const ended = new WeakSet<Message>();

type Backgrounded = Extract<AgentEvent, { type: 'shell_backgrounded' | 'task_backgrounded' }>;

export function leaveInBackground(session: ManagedSession, event: Backgrounded): void {
  const id = event.type === 'shell_backgrounded' ? { shellId: event.shellId } : { taskId: event.taskId };
  const call = session.messages.find(({ toolUseId }) => toolUseId === event.toolUseId);
  if (call) Object.assign(call, { toolStatus: 'backgrounded', outputFile: event.outputFile, ...id });
  session.tell(event, call);
}

/**
 * Completes a call whose work in the background has ended. Its output becomes the result. `isUnseen` is set if the
 * runtime has not reported the end, so that the model does not know of it.
 */
export async function endInBackground(
  session: ManagedSession,
  { toolUseId, isError = false, isUnseen }: { toolUseId: string; isError?: boolean; isUnseen?: boolean },
): Promise<void> {
  const find = () => findCalls(session).find((candidate) => candidate.toolUseId === toolUseId);
  const running = find();
  if (running) ended.add(running);
  // Waits for the sub-agent's last text, because the Claude runtime writes it shortly after it has reported the end of
  // the sub-agent.
  const limit = Date.now() + LAST_WORDS_LIMIT_MS;
  while (find()?.taskId && !getFinalOutput(find()) && Date.now() < limit) await sleep(50, undefined, { ref: false });
  const call = find();
  if (!call || session.isDeleted) return;
  const result = getFinalOutput(call) || 'It has ended without any output';
  finishTool(session, { type: 'tool_result', toolUseId, toolName: call.toolName, result, isError, isUnseen });
  persistSession(session);
}

/**
 * Completes the session's background calls when they end. Call this when no turn is running, because the runtime
 * reports an end only during a turn. Sub-agents end with the turn. A command has ended when its process is gone.
 */
export function watchBackground(session: ManagedSession): void {
  for (const call of findCalls(session)) {
    if (ended.has(call)) continue;
    if (call.taskId) interruptTool(session, call);
    // On Windows, processes cannot be found by their environment. So a command counts as running until the user stops
    // it.
    else if (process.platform !== 'win32') void watch(session, call);
  }
}

/** Stops a command. The windows show the command as running until its process has ended. */
export function killShell(session: ManagedSession, shellId: string): void {
  const call = findCalls(session).find((candidate) => candidate.shellId === shellId);
  if (!call) return;
  endCommand(session, call);
  void watch(session, call);
}

/** Ends the commands of a session that is being deleted. Programs that its agent opened for the user stay open. */
export function endShells(session: ManagedSession): void {
  for (const call of findCalls(session)) endCommand(session, call);
}

function findCalls({ messages }: ManagedSession): Message[] {
  return messages.filter(({ toolStatus }) => toolStatus === 'backgrounded');
}

async function watch(session: ManagedSession, call: Message): Promise<void> {
  if (watched.has(call)) return;
  watched.add(call);
  let shells = findShells(session, call);
  // The first search may run before the process has started. So the command has ended only when a later search finds
  // nothing.
  do await sleep(LOOK_INTERVAL_MS, undefined, { ref: false });
  while (shells.some(isProcessRunning) || (shells = findShells(session, call)).length > 0);
  if (call.toolUseId) await endInBackground(session, { toolUseId: call.toolUseId, isUnseen: true });
}

/** Finds the shells that run the call's command in this session. Other sessions may run the same command. */
function findShells({ id, workspace }: ManagedSession, { toolInput }: Message): number[] {
  const command = toolInput?.command;
  if (typeof command !== 'string' || !command.trim()) return [];
  // The Claude runtime passes the command in quotes, so a longer command with the same beginning does not match. The
  // other runtimes pass it as the last argument.
  const quoted = `'${command.replaceAll("'", `'"'"'`)}'`;
  return findProcessesWith(`ZORVA_SESSION_DIR=${getSessionPath(workspace.rootPath, id)}`)
    .filter(({ commandLine }) => commandLine.includes(quoted) || commandLine.endsWith(` -c ${command}`))
    .map(({ pid }) => pid);
}

function endCommand(session: ManagedSession, call: Message): void {
  const shells = findShells(session, call);
  log.info(`Ending ${shells.length} background shells of session ${session.id}`);
  const signal = (name: NodeJS.Signals) => {
    // Each shell leads a process group, which contains everything that it has started. `-pid` sends the signal to the
    // whole group.
    for (const pid of shells.filter(isProcessRunning)) if (!end(-pid, name)) end(pid, name);
  };
  signal('SIGTERM');
  setTimeout(signal, END_LIMIT_MS, 'SIGKILL').unref();
}

/** Returns false when the process or group no longer exists. */
function end(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}
