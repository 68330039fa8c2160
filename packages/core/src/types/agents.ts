import type { PermissionMode } from './permissions.ts';

/**
 * An agent that is defined in a workspace. It has instructions and defaults for the sessions that the application
 * starts by itself, for example on a schedule.
 */
export interface AgentDefinition {
  id: string;
  slug: string;
  name: string;
  /** An emoji. */
  icon?: string;
  systemPrompt?: string;
  permissionMode: PermissionMode;
  model?: string;
  llmConnection?: string;
  skillSlugs: string[];
  enabledSourceSlugs: string[];
  schedules: AgentSchedule[];
  heartbeat?: HeartbeatConfig;
  /** The agent's schedules and heartbeat run only while this is true. */
  isActive: boolean;
  createdAt: number;
  updatedAt: number;
}

export interface AgentSchedule {
  id: string;
  label: string;
  /** Five fields: minute, hour, day of month, month, day of week. */
  cron: string;
  /** An IANA name, such as "Asia/Tokyo". By default, the machine's own time zone. */
  timezone?: string;
  prompt: string;
  labels?: string[];
  enabled: boolean;
}

export interface HeartbeatConfig {
  enabled: boolean;
  intervalMinutes: number;
  prompt: string;
  /** Whole hours in local time, such as 22 to 6 for the night. The hour `end` is not included. */
  activeHours?: { start: number; end: number };
}

export interface AgentSummary {
  id: string;
  slug: string;
  name: string;
  icon?: string;
  isActive: boolean;
  /** Counts only schedules that are enabled and valid. */
  scheduleCount: number;
  heartbeatEnabled: boolean;
}

export interface CreateAgentOptions {
  slug: string;
  name: string;
  icon?: string;
  systemPrompt?: string;
  permissionMode?: PermissionMode;
  model?: string;
  llmConnection?: string;
  skillSlugs?: string[];
  enabledSourceSlugs?: string[];
}

/** A field that is absent stays as it is. A field that is null is removed. */
export interface UpdateAgentOptions extends Partial<
  Pick<AgentDefinition, 'name' | 'permissionMode' | 'skillSlugs' | 'enabledSourceSlugs' | 'schedules' | 'isActive'>
> {
  icon?: string | null;
  systemPrompt?: string | null;
  model?: string | null;
  llmConnection?: string | null;
  heartbeat?: HeartbeatConfig | null;
}
