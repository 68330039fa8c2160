import type { ContentBadge, SessionFamily } from '@zorva-agent/core';
import { permissionMode, thinkingLevel } from '@zorva-agent/shared/validation/values';
import * as z from 'zod';
import type { Outcome } from './records.ts';

/** The options of one user message. They apply only to its own turn. */
export interface SendMessageOptions {
  /** The model thinks at the level "max", whatever the session's own level is. */
  ultrathinkEnabled?: boolean;
  /** The skills that the message mentions. The sources that they need are enabled before the turn. */
  skillSlugs?: string[];
  badges?: ContentBadge[];
  /** The id under which the page already shows the message. The events about the message repeat it. */
  optimisticMessageId?: string;
}

const text = z.string();
const texts = z.array(text);

function command<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  return z.object({ type: z.literal(type), ...fields });
}

/** Commands that only set fields of one session. `eventOfCommand` says which fields. */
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

/** A command changes one session, or asks something about it. */
export const sessionCommand = z.discriminatedUnion(
  'type',
  [
    changeCommand,
    command('markRead', {}),
    /** An empty session id means that the user no longer looks at any session of the workspace. */
    command('setActiveViewing', { workspaceId: text }),
    command('showInFinder', {}),
    command('copyPath', {}),
    command('shareToViewer', {}),
    command('updateShare', {}),
    command('revokeShare', {}),
    command('refreshTitle', {}),
    command('startOAuth', { requestId: text }),
    /** The plan is executed once the session's context has been compacted. */
    command('setPendingPlanExecution', { planPath: text }),
    command('markCompactionComplete', {}),
    command('clearPendingPlanExecution', {}),
    command('getSessionFamily', {}),
    /** Changes the listed sessions, not the one that the command is sent to. */
    command('updateSiblingOrder', { orderedSessionIds: texts }),
    command('archiveCascade', {}),
    command('deleteCascade', {}),
  ],
  { error: ({ input }) => `Unknown session command: ${JSON.stringify(input)}` },
);

export type ChangeCommand = z.infer<typeof changeCommand>;

export type SessionCommand = z.infer<typeof sessionCommand>;

/** The answers of the commands that have one. */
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

/** If `title` is absent, the user has renamed the session in the meantime, and the session keeps that name. */
export type RefreshTitleResult = Outcome<{ title?: string }>;
