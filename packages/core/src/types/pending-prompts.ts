import type { PermissionMode } from './permissions.ts';

/** A prompt from a hook, a schedule or a heartbeat, which runs in a new session. */
export interface PendingPrompt {
  /** Identifies the hook, schedule or heartbeat. It is the same for all of its runs. */
  origin?: string;
  /**
   * "permission" skips the prompt while an earlier run with the same `origin` waits for the user's permission. "end"
   * skips the prompt until all earlier runs have ended.
   */
  waitsFor?: 'permission' | 'end';
  prompt: string;
  /** Names of the sources and skills that the prompt mentions. */
  mentions: string[];
  labels?: string[];
  permissionMode?: PermissionMode;
  /**
   * The slug of the workspace's agent whose schedule or heartbeat has created the prompt. For all other prompts, this
   * field and the other `agent…` fields are absent.
   */
  agentSlug?: string;
  agentPermissionMode?: PermissionMode;
  agentModel?: string;
  agentLlmConnection?: string;
  agentSourceSlugs?: string[];
  agentSkillSlugs?: string[];
}
