/*
 * Answers the requests of pages about sessions, from listing and creating them to sending
 * messages, running commands and searching. `taking` is given the schemas of the arguments, and
 * most handlers then pass the values on to the session manager. Some add a step of their own, such
 * as remembering a chosen folder or withdrawing a notification. Sending a message differs from the
 * rest: the answer comes at once, and a later failure reaches the page as events.
 */
import { explainFailure } from '@zorva-agent/core/utils';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { perf } from '@zorva-agent/shared/utils';
import { getWorkspaceSessionsPath } from '@zorva-agent/shared/workspaces';
import { revealPath } from '@zorva-agent/shell';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { sessionCommand, type SessionCommand, type SessionCommandAnswer } from '../../shared/session-commands.ts';
import { rememberFolders } from '../chosen-folders.ts';
import { searchSessions } from '../search/session-search.ts';
import type { SessionManager } from '../sessions/session-manager.ts';
import { createMessage } from '../sessions/session/messages.ts';
import { flag, taking, text } from './arguments.ts';
import { ipcLog } from './replies.ts';
import {
  createSessionOptions,
  credentialResponse,
  sendMessageOptions,
  sentAttachment,
  storedAttachment,
} from './session-schemas.ts';
import type { Handlers, Services } from './types.ts';

export function sessionHandlers({ sessions, windows, notifications }: Services) {
  return {
    [IPC_CHANNELS.GET_SESSIONS]: async (page) => {
      // The list must not be read before the manager has initialized, so this request waits for
      // that first.
      await sessions.initialize();
      const workspaceId = windows.getWorkspaceForWindow(page.id) ?? undefined;
      return timed('ipc.getSessions', () => sessions.getSessionsForWindow(workspaceId));
    },
    [IPC_CHANNELS.GET_SESSION_MESSAGES]: taking([text], (_, id) =>
      timed('ipc.getSessionMessages', () => sessions.getSession(id)),
    ),
    [IPC_CHANNELS.CREATE_SESSION]: taking([text, createSessionOptions.optional()], (_, workspaceId, options) => {
      // The entry is undefined if the page sent no options or no directory.
      rememberFolders([options?.workingDirectory]);
      return timed('ipc.createSession', () => sessions.createSession(workspaceId, options));
    }),
    [IPC_CHANNELS.CREATE_SUB_SESSION]: taking(
      [text, text, createSessionOptions.optional()],
      (_, workspaceId, parentId, options) =>
        timed('ipc.createSubSession', () => sessions.createSubSession(workspaceId, parentId, options)),
    ),
    [IPC_CHANNELS.DELETE_SESSION]: taking([text], (_, id) => sessions.deleteSession(id)),

    [IPC_CHANNELS.SEND_MESSAGE]: taking(
      [
        text,
        text,
        z.array(sentAttachment).optional(),
        z.array(storedAttachment).optional(),
        sendMessageOptions.optional(),
      ],
      (page, sessionId, message, attachments, stored, options) => {
        // The promise is deliberately not awaited, because a turn can outlast the request. The
        // `catch` is therefore the only place that sees a rejection, which would otherwise go
        // unhandled.
        sessions.sendMessage(sessionId, message, attachments, stored, options).catch((error: unknown) => {
          ipcLog.error('Error in sendMessage:', error);
          // Reports the refused message only to the page that has sent it, because no other page shows it.
          const content = explainFailure(error);
          // `refusedMessageId` returns the id that the page itself chose for the message, so the
          // page can tell which one was refused. It is undefined if the page sent none.
          windows.sendToPage(page.id, IPC_CHANNELS.SESSION_EVENT, {
            type: 'error',
            sessionId,
            error: content,
            refusedMessageId: options?.optimisticMessageId,
            entry: createMessage({ role: 'error', content }),
          });
          // The end of the turn must follow the error, since no turn is running that could report
          // its own end.
          windows.sendToPage(page.id, IPC_CHANNELS.SESSION_EVENT, { type: 'complete', sessionId });
        });
        return { started: true as const };
      },
    ),
    [IPC_CHANNELS.CANCEL_PROCESSING]: taking([text, flag.optional()], (_, ...args) =>
      sessions.cancelProcessing(...args),
    ),
    [IPC_CHANNELS.KILL_SHELL]: taking([text, text], (_, ...args) => sessions.killShell(...args)),
    [IPC_CHANNELS.GET_TASK_OUTPUT]: taking([text], (_, taskId) => sessions.getTaskOutput(taskId)),
    [IPC_CHANNELS.RESPOND_TO_PERMISSION]: taking([text, text, flag, flag], (_, ...args) =>
      sessions.respondToPermission(...args),
    ),
    [IPC_CHANNELS.RESPOND_TO_CREDENTIAL]: taking([text, text, credentialResponse], (_, ...args) =>
      sessions.respondToCredential(...args),
    ),

    [IPC_CHANNELS.SESSION_COMMAND]: taking([text, sessionCommand], (_, id, command) => {
      // Both commands mean that the user has seen the session, so its notification is out of date.
      // The withdrawal is not awaited and does not delay the command.
      if (command.type === 'setActiveViewing' || command.type === 'markRead') void notifications.withdraw(id);
      if (command.type === 'updateWorkingDirectory') rememberFolders([command.dir]);
      return runPageCommand(sessions, id, command);
    }),
    [IPC_CHANNELS.GET_PENDING_PLAN_EXECUTION]: taking([text], (_, id) => sessions.getPendingPlanExecution(id)),
    [IPC_CHANNELS.SESSION_GET_MODEL]: taking([text], async (_, id) => (await sessions.getSession(id))?.model ?? null),
    [IPC_CHANNELS.SESSION_SET_MODEL]: taking(
      [text, text, text.nullable(), text.optional()],
      (_, id, _workspaceId, model, connection) => sessions.updateSessionModel(id, model, connection),
    ),

    [IPC_CHANNELS.SESSION_SET_TYPING]: taking([text, flag], (_, ...args) => sessions.setTyping(...args)),

    [IPC_CHANNELS.SEARCH_SESSIONS]: taking([text, text, text.optional()], async (_, workspaceId, query, searchId) => {
      // An unknown workspace gives an empty result and not an error.
      const workspace = getWorkspaceByNameOrId(workspaceId);
      if (!workspace) return [];
      const results = await searchSessions(query, getWorkspaceSessionsPath(workspace.rootPath), { searchId });
      // Maps and filters in one step: a hidden session `a` and a visible session `b` give a set
      // with only `a`. The flags are read after the search, so a session that was hidden while the
      // search ran is left out too.
      const hiddenIds = new Set(sessions.getSessions(workspace.id).flatMap(({ id, hidden }) => (hidden ? [id] : [])));
      return results.filter(({ sessionId }) => !hiddenIds.has(sessionId));
    }),
  } satisfies Partial<Handlers>;
}

/**
 * Runs the commands that need more than one session's own state or the platform's file manager,
 * and leaves the others to the manager's `runCommand`. Being async, it turns an exception thrown
 * by a synchronous call into a rejected promise.
 */
async function runPageCommand(
  sessions: SessionManager,
  id: string,
  command: SessionCommand,
): Promise<SessionCommandAnswer> {
  switch (command.type) {
    case 'setActiveViewing':
      return sessions.setActiveViewingSession(id, command.workspaceId);
    case 'updateSiblingOrder':
      // The order concerns several sessions, so the id of the request is not used.
      return sessions.updateSiblingOrder(command.orderedSessionIds);
    case 'copyPath': {
      const path = sessions.getSessionPath(id);
      // A missing path is an ordinary answer here, so the page has to check `success` before it
      // uses `path`.
      return path ? { success: true, path } : { success: false };
    }
    case 'showInFinder': {
      const path = sessions.getSessionPath(id);
      // Without a path nothing is revealed and `problem` stays falsy. A problem is only logged,
      // and the page gets the same empty answer either way.
      const problem = path && (await revealPath(path));
      if (problem) ipcLog.warn(`The folder of session ${id} was not shown: ${problem}`);
      return;
    }
    default:
      return sessions.runCommand(id, command);
  }
}

/**
 * Measures how long the work takes, whether it returns a value or a promise. The measurement also
 * ends when the work fails, and the error is passed on unchanged.
 */
async function timed<Value>(name: string, work: () => Value | Promise<Value>): Promise<Value> {
  const end = perf.start(name);
  try {
    // The `await` is needed: with a bare `return`, the `finally` block would run as soon as the
    // promise was created, and the time would leave out the actual work.
    return await work();
  } finally {
    end();
  }
}
