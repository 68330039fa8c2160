/*
 * Hooks the URL opener and the interceptor script's path into the shared package, prepares files,
 * then creates the session manager. Its initialization goes on after `startWork` has returned. The
 * exit handler has to flush synchronously, because Node runs no asynchronous work after `exit`.
 */
import { join } from 'node:path';
import { setInterceptorPath } from '@zorva-agent/shared/agent';
import { setUrlOpener } from '@zorva-agent/shared/auth';
import { getDefaultLlmConnection, getLlmConnection } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { sessionPersistenceQueue } from '@zorva-agent/shared/sessions';
import { openUrl, type MessageBox } from '@zorva-agent/shell';
import { prepareFiles } from './prepare-files.ts';
import type { SendToWindows } from './sessions/config-reactions.ts';
import { SessionManager } from './sessions/session-manager.ts';

/** Starts what the application does without its windows. Answers also what the user has to know of it. */
export function startWork(
  programFolder: string,
  sendToWindows: SendToWindows,
): { sessions: SessionManager; notice: MessageBox | null } {
  setUrlOpener(openUrl);
  setInterceptorPath(join(programFolder, 'interceptor.js'));
  const notice = prepareFiles(programFolder);
  const sessions = new SessionManager(sendToWindows);
  // The credentials are checked only once initialization has succeeded, so their problems go to
  // the console and cannot be part of `notice`.
  void sessions.initialize().then(warnOfLostCredentials);
  // However the process ends, short of being killed.
  process.on('exit', () => sessionPersistenceQueue.flushAllSync());
  return { sessions, notice };
}

async function warnOfLostCredentials(): Promise<void> {
  const findDefaultConnection = () => getLlmConnection(getDefaultLlmConnection() ?? '');
  const { issues } = await getCredentialManager().checkHealth(findDefaultConnection);
  // An issue without an error would otherwise print "undefined" after its message.
  for (const { message, error = '' } of issues) console.warn(`Credentials: ${message}`, error);
}
