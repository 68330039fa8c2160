import type { PermissionMode } from './permissions.ts';

/** A prompt that a hook, a schedule or a heartbeat has produced, to be run as a new session. */
export interface PendingPrompt {
  /** Names the hook, schedule or heartbeat: the same for each of its runs. */
  origin?: string;
  /** It is skipped while an earlier run of its origin waits for the user's permission, or until that run's end. */
  waitsFor?: 'permission' | 'end';
  prompt: string;
  /** Names of sources and skills found in the prompt. */
  mentions: string[];
  labels?: string[];
  permissionMode?: PermissionMode;
  /** The agent fields are set for a rudozivori agent's schedule or heartbeat. */
  agentSlug?: string;
  agentPermissionMode?: PermissionMode;
  agentModel?: string;
  agentLlmConnection?: string;
  agentSourceSlugs?: string[];
  agentSkillSlugs?: string[];
}
