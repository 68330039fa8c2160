import { setTimeout as sleep } from 'node:timers/promises';
import type { AgentEvent, Message } from '@zorva-agent/core';
import { getSessionPath } from '@zorva-agent/shared/sessions';
import { createLogger, findProcessesWith, isProcessRunning } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { persistSession } from '../storage/persistence.ts';
import { getFinalOutput } from './task-output.ts';
import { finishTool, interruptTool } from './tool-events.ts';

// Commands and sub-agents that go on after their call was answered. While they run, the call's message has the status
// "backgrounded", which windows show. A command can outlive its turn, the agent's runtime and the application.

const log = createLogger('session');

const LOOK_INTERVAL_MS = 500;

const LAST_WORDS_LIMIT_MS = 3000;

/** How long a command may take to end when it is told to. */
const END_LIMIT_MS = 3000;

/** Calls whose commands are looked after. */
const watched = new WeakSet<Message>();

/** Calls whose work has ended, and whose output is still being written down. */
const ended = new WeakSet<Message>();

type Backgrounded = Extract<AgentEvent, { type: 'shell_backgrounded' | 'task_backgrounded' }>;

export function leaveInBackground(session: ManagedSession, event: Backgrounded): void {
  const id = event.type === 'shell_backgrounded' ? { shellId: event.shellId } : { taskId: event.taskId };
  const call = session.messages.find(({ toolUseId }) => toolUseId === event.toolUseId);
  if (call) Object.assign(call, { toolStatus: 'backgrounded', outputFile: event.outputFile, ...id });
  session.tell(event, call);
}

/** For `getTaskOutput`. Windows are told when the work has ended. */
export function noteOutput(session: ManagedSession, toolUseId: string, output: string): void {
  const call = findCalls(session).find((candidate) => candidate.toolUseId === toolUseId);
  if (call) call.toolResult = output;
}

/** The output becomes the call's result. */
export async function endInBackground(session: ManagedSession, toolUseId: string, isError = false): Promise<void> {
  const find = () => findCalls(session).find((candidate) => candidate.toolUseId === toolUseId);
  const running = find();
  if (running) ended.add(running);
  // The Claude runtime tells of a sub-agent's end some moments before it has written down the last words.
  const limit = Date.now() + LAST_WORDS_LIMIT_MS;
  while (find()?.taskId && !getFinalOutput(find()) && Date.now() < limit) await sleep(50, undefined, { ref: false });
  const call = find();
  if (!call || session.isDeleted) return;
  const result = getFinalOutput(call) || 'It has ended without any output';
  finishTool(session, { type: 'tool_result', toolUseId, toolName: call.toolName, result, isError });
  persistSession(session);
}

/**
 * For a session without a turn: no runtime reports any more what ends. A sub-agent that still worked was cut off with its
 * turn, and a command has ended when its process is gone.
 */
export function watchBackground(session: ManagedSession): void {
  for (const call of findCalls(session)) {
    if (ended.has(call)) continue;
    if (call.taskId) interruptTool(session, call);
    // Windows does not show a process's environment. There, a command counts as running until it is stopped.
    else if (process.platform !== 'win32') void watch(session, call);
  }
}

/** Windows show the command until it has really ended. */
export function killShell(session: ManagedSession, shellId: string): void {
  const call = findCalls(session).find((candidate) => candidate.shellId === shellId);
  if (!call) return;
  endCommand(session, call);
  void watch(session, call);
}

/** For a session that is being deleted. What its agent has opened for the user, such as an editor, stays open. */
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
  // The first look may come before the process has started. Only when the second finds none, it has ended.
  do await sleep(LOOK_INTERVAL_MS, undefined, { ref: false });
  while (shells.some(isProcessRunning) || (shells = findShells(session, call)).length > 0);
  if (call.toolUseId) await endInBackground(session, call.toolUseId);
}

/** Only shells that this session has started: the user or another session may run the same command. */
function findShells({ id, workspace }: ManagedSession, { toolInput }: Message): number[] {
  const command = toolInput?.command;
  if (typeof command !== 'string' || !command.trim()) return [];
  // The Claude runtime's shells evaluate a quoted text: a longer command that begins alike does not have this one in
  // quotes. Others get the command as their last argument.
  const quoted = `'${command.replaceAll("'", `'"'"'`)}'`;
  return findProcessesWith(`ZORVA_SESSION_DIR=${getSessionPath(workspace.rootPath, id)}`)
    .filter(({ commandLine }) => commandLine.includes(quoted) || commandLine.endsWith(` -c ${command}`))
    .map(({ pid }) => pid);
}

function endCommand(session: ManagedSession, call: Message): void {
  const shells = findShells(session, call);
  log.info(`Ending ${shells.length} background shells of session ${session.id}`);
  const signal = (name: NodeJS.Signals) => {
    // Each shell leads a process group, which holds everything that it has started.
    for (const pid of shells.filter(isProcessRunning)) if (!end(-pid, name)) end(pid, name);
  };
  signal('SIGTERM');
  setTimeout(signal, END_LIMIT_MS, 'SIGKILL').unref();
}

/** False when there is no such process, or group, any more. */
function end(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, signal);
  } catch {
    return false;
  }
}
