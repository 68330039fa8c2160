import type { ContentBadge, SessionFamily } from '@zorva-agent/core';
import { permissionMode, thinkingLevel } from '@zorva-agent/shared/validation/values';
import * as z from 'zod';
import type { Outcome } from './records.ts';

/** The options of one user message. They apply only to its own turn. */
export interface SendMessageOptions {
  /** If true, the model thinks at the level "max" in this turn, whatever level the session has. */
  ultrathinkEnabled?: boolean;
  /** The skills that the message mentions. The main process turns on the sources that they need before the turn starts. */
  skillSlugs?: string[];
  badges?: ContentBadge[];
  /** The id that the page has given the message, which it already shows. Events about the message contain the same id. */
  optimisticMessageId?: string;
}

const text = z.string();
const texts = z.array(text);

function command<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  return z.object({ type: z.literal(type), ...fields });
}

/** Commands that only set fields of one session. `eventOfCommand` decides which fields. */
const changeCommand = z.discriminatedUnion('type', [
  command('flag', {}),
  command('unflag', {}),
  command('archive', {}),
  command('unarchive', {}),
  command('rename', { name: text }),
  command('setSessionStatus', { state: text }),
  command('setLabels', { labels: texts }),
  command('setPermissionMode', { mode: permissionMode }),
  command('setThinkingLevel', { level: thinkingLevel }),
  command('markUnread', {}),
  command('setConnection', { connectionSlug: text }),
  command('setSources', { sourceSlugs: texts }),
  command('updateWorkingDirectory', { dir: text }),
]);

/** All commands for a session. Each changes the session or returns information about it. */
export const sessionCommand = z.discriminatedUnion(
  'type',
  [
    changeCommand,
    command('markRead', {}),
    /**
     * Reports which session the user is looking at. The command is sent with an empty session id if the user looks at
     * none.
     */
    command('setActiveViewing', { workspaceId: text }),
    command('showInFinder', {}),
    command('copyPath', {}),
    command('shareToViewer', {}),
    command('updateShare', {}),
    command('revokeShare', {}),
    command('refreshTitle', {}),
    command('startOAuth', { requestId: text }),
    /** Stores a plan, which the agent carries out after the session's context has been compacted. */
    command('setPendingPlanExecution', { planPath: text }),
    command('markCompactionComplete', {}),
    command('clearPendingPlanExecution', {}),
    command('getSessionFamily', {}),
    /**
     * Changes the order of the sessions in `orderedSessionIds`. The session to which the command is sent does not
     * change.
     */
    command('updateSiblingOrder', { orderedSessionIds: texts }),
    command('archiveCascade', {}),
    command('deleteCascade', {}),
  ],
  { error: ({ input }) => `Unknown session command: ${JSON.stringify(input)}` },
);

export type ChangeCommand = z.infer<typeof changeCommand>;

export type SessionCommand = z.infer<typeof sessionCommand>;

/** The types of the answers, for the commands that return one. */
interface Answers {
  copyPath: Outcome<{ path: string }>;
  shareToViewer: ShareResult;
  updateShare: ShareResult;
  revokeShare: ShareResult;
  refreshTitle: RefreshTitleResult;
  getSessionFamily: SessionFamily | null;
  archiveCascade: { count: number };
  deleteCascade: { count: number };
}

export type SessionCommandAnswer<Type extends SessionCommand['type'] = SessionCommand['type']> =
  Type extends keyof Answers ? Answers[Type] : void;

export type ShareResult = Outcome<{ url?: string }>;

/**
 * `title` is absent if the user has renamed the session while the title was being created. The session then keeps the
 * user's name.
 */
export type RefreshTitleResult = Outcome<{ title?: string }>;
