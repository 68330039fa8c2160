import type { PermissionMode } from './permissions.ts';

/** A prompt from a hook, a schedule or a heartbeat, which runs in a new session. */
export interface PendingPrompt {
  /** Identifies the hook, schedule or heartbeat. It is the same for all of its runs. */
  origin?: string;
  /** The prompt is skipped while an earlier run with the same origin waits for a permission, or has not ended. */
  waitsFor?: 'permission' | 'end';
  prompt: string;
  /** Names of the sources and skills that the prompt mentions. */
  mentions: string[];
  labels?: string[];
  permissionMode?: PermissionMode;
  /**
   * The slug of the rudozivori agent whose schedule or heartbeat has created the prompt. This field and the following
   * ones are absent for all other prompts.
   */
  agentSlug?: string;
  agentPermissionMode?: PermissionMode;
  agentModel?: string;
  agentLlmConnection?: string;
  agentSourceSlugs?: string[];
  agentSkillSlugs?: string[];
}
