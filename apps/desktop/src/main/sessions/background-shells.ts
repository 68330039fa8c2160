import { getSessionPath } from '@zorva-agent/shared/sessions';
import { createLogger, findProcessesWith } from '@zorva-agent/shared/utils';
import type { ManagedSession } from './managed-session.ts';
import type { SessionRegistry } from './session-registry.ts';

// Commands that an agent leaves running in the background. They outlive the turn, and the agent's runtime.

const log = createLogger('session');

/** The windows list the shell no more, also when nothing was found that could be ended. */
export function killShell(registry: SessionRegistry, session: ManagedSession, shellId: string): void {
  const command = session.backgroundShellCommands.get(shellId);
  session.backgroundShellCommands.delete(shellId);
  registry.sendEvent(session, { type: 'shell_killed', shellId });
  if (command) endCommand(session, command);
}

/** For a session that is being deleted. What its agent has opened for the user, such as an editor, stays open. */
export async function endShells(session: ManagedSession): Promise<void> {
  for (const command of session.backgroundShellCommands.values()) endCommand(session, command);
}

/** Ends what the session has started for the command, not what the user or another session runs by that name. */
function endCommand({ id, workspace }: ManagedSession, command: string): void {
  if (!command.trim()) return;
  // The runtime's shells evaluate a quoted text. A longer command that begins alike does not have this one in quotes.
  const quoted = `'${command.replaceAll("'", `'"'"'`)}'`;
  const processes = findProcessesWith(`ZORVA_SESSION_DIR=${getSessionPath(workspace.rootPath, id)}`);
  const shells = processes.filter(({ commandLine }) => commandLine.includes(quoted));
  log.info(`Ending ${shells.length} background shells of session ${id}`);
  // Each leads a group, in which is all that it has started.
  for (const { pid } of shells) if (!end(-pid)) end(pid);
}

/** False when there is no such process, or group, any more. */
function end(pid: number): boolean {
  try {
    return process.kill(pid, 'SIGTERM');
  } catch {
    return false;
  }
}
