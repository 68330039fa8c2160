import type { ContentBadge, PermissionMode, SessionFamily, ThinkingLevel } from '@zorva-agent/core';
import type { Outcome } from './records.ts';
import type { SessionStatus } from './session.ts';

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

/** Changes one session, or asks something about it. */
export type SessionCommand =
  | { type: 'flag' }
  | { type: 'unflag' }
  | { type: 'archive' }
  | { type: 'unarchive' }
  | { type: 'rename'; name: string }
  | { type: 'setSessionStatus'; state: SessionStatus }
  | { type: 'setLabels'; labels: string[] }
  | { type: 'markRead' }
  | { type: 'markUnread' }
  /** With an empty session id, no session of the workspace is being viewed any more. */
  | { type: 'setActiveViewing'; workspaceId: string }
  | { type: 'setPermissionMode'; mode: PermissionMode }
  | { type: 'setThinkingLevel'; level: ThinkingLevel }
  | { type: 'setConnection'; connectionSlug: string }
  | { type: 'setSources'; sourceSlugs: string[] }
  | { type: 'updateWorkingDirectory'; dir: string }
  | { type: 'showInFinder' }
  | { type: 'copyPath' }
  | { type: 'shareToViewer' }
  | { type: 'updateShare' }
  | { type: 'revokeShare' }
  | { type: 'refreshTitle' }
  | { type: 'startOAuth'; requestId: string }
  /** The plan is executed once the session's context has been compacted. */
  | { type: 'setPendingPlanExecution'; planPath: string }
  | { type: 'markCompactionComplete' }
  | { type: 'clearPendingPlanExecution' }
  | { type: 'getSessionFamily' }
  /** Concerns the listed sessions, not the one that the command is sent to. */
  | { type: 'updateSiblingOrder'; orderedSessionIds: string[] }
  | { type: 'archiveCascade' }
  | { type: 'deleteCascade' };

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

export type RefreshTitleResult = Outcome<{ title: string }>;
