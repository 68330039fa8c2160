import type { ContentBadge, SessionFamily } from '@zorva-agent/core';
import { permissionMode, thinkingLevel } from '@zorva-agent/shared/validation/values';
import * as z from 'zod';
import type { Outcome } from './records.ts';

/** Goes with one user message and holds for its turn only. */
export interface SendMessageOptions {
  /** Thinks at the level "max", whatever the session's own level is. */
  ultrathinkEnabled?: boolean;
  /** Skills that the message mentions; the sources they need are enabled before the turn. */
  skillSlugs?: string[];
  badges?: ContentBadge[];
  /** The id under which the page already shows the message. Its events repeat it. */
  optimisticMessageId?: string;
}

const text = z.string();
const texts = z.array(text);

function command<Type extends string, Fields extends z.ZodRawShape>(type: Type, fields: Fields) {
  return z.object({ type: z.literal(type), ...fields });
}

/** Sets fields of one session. `eventOfCommand` says which. */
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

/** Changes one session, or asks something about it. */
export const sessionCommand = z.discriminatedUnion(
  'type',
  [
    changeCommand,
    command('markRead', {}),
    /** With an empty session id, no session of the workspace is being viewed any more. */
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
    /** Concerns the listed sessions, not the one that the command is sent to. */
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

/** Without a title, the session has been renamed meanwhile, and keeps that name. */
export type RefreshTitleResult = Outcome<{ title?: string }>;
