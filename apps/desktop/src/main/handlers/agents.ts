import type { AgentSchedule, CreateAgentOptions, HeartbeatConfig, UpdateAgentOptions } from '@zorva-agent/core';
import * as agents from '@zorva-agent/shared/agents';
import { permissionMode } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { NewKeyResult, NewObjective } from '../../shared/records.ts';
import type { BridgePage } from '../bridge.ts';
import { type FieldsOf, flag, taking, text, texts } from './arguments.ts';
import type { Handlers, Services } from './types.ts';

const settings = {
  permissionMode: permissionMode.optional(),
  skillSlugs: texts.optional(),
  enabledSourceSlugs: texts.optional(),
};

const newAgent = z.object({
  slug: text,
  name: text,
  icon: text.optional(),
  systemPrompt: text.optional(),
  model: text.optional(),
  llmConnection: text.optional(),
  ...settings,
} satisfies FieldsOf<CreateAgentOptions>);

const schedule: z.ZodType<AgentSchedule, AgentSchedule> = z.looseObject({
  id: text,
  label: text,
  cron: text,
  timezone: text.optional(),
  prompt: text,
  labels: texts.optional(),
  enabled: flag,
});

const heartbeat = z.object({
  enabled: flag,
  intervalMinutes: z.number(),
  prompt: text,
  activeHours: z.object({ start: z.number(), end: z.number() }).optional(),
} satisfies FieldsOf<HeartbeatConfig>);

const agentUpdates = z
  .object({
    name: text,
    icon: text.nullable(),
    systemPrompt: text.nullable(),
    model: text.nullable(),
    llmConnection: text.nullable(),
    ...settings,
    schedules: z.array(schedule),
    heartbeat: heartbeat.nullable(),
    isActive: flag,
  } satisfies FieldsOf<UpdateAgentOptions>)
  .partial();

const newKeyResult = z.object({ title: text, targetValue: z.number(), unit: text } satisfies FieldsOf<NewKeyResult>);
const newObjective = z.object({
  title: text,
  keyResults: z.array(newKeyResult).optional(),
  dueDate: z.number().optional(),
} satisfies FieldsOf<NewObjective>);
const objectiveStatus = z.enum(['active', 'completed', 'paused']);

function noWorkspace(): never {
  throw new Error('No workspace');
}

/**
 * Handles the requests for agents and goals. They use the workspace of the window that sends them. Slugs are not
 * checked here, because the functions that read and write agents refuse a slug that cannot be the name of a folder.
 */
export function agentHandlers({ windows, sessions }: Services) {
  /**
   * Creates a handler that runs `work` with the workspace of the calling window. If the window has no workspace, the
   * handler returns the result of `otherwise`.
   */
  const inWorkspace =
    <Args extends unknown[], Answer>(
      otherwise: () => NoInfer<Answer>,
      work: (workspaceId: string, ...args: Args) => Answer,
    ) =>
    (page: BridgePage, ...args: Args) => {
      const workspaceId = windows.getWorkspaceForWindow(page.id);
      return workspaceId ? work(workspaceId, ...args) : otherwise();
    };

  /**
   * Returns a function that makes the change. After a successful change, it also restarts the agents' heartbeats and
   * makes the windows load the agents again.
   */
  const announced =
    <Args extends unknown[], Answer>(change: (workspaceId: string, ...args: Args) => Answer) =>
    (workspaceId: string, ...args: Args) => {
      const answer = change(workspaceId, ...args);
      if (answer === false) return answer;
      sessions.reloadHeartbeats(workspaceId);
      windows.broadcastToAll(IPC_CHANNELS.AGENTS_CHANGED, workspaceId);
      return answer;
    };

  const none = () => [];
  const nothing = () => null;
  const no = () => false;
  const listGoals = (workspaceId: string, slug: string) => agents.loadGoals(workspaceId, slug).objectives;

  return {
    [IPC_CHANNELS.AGENTS_LIST]: inWorkspace(none, agents.loadAgentSummaries),
    [IPC_CHANNELS.AGENTS_GET]: taking([text], inWorkspace(nothing, agents.loadAgent)),
    [IPC_CHANNELS.AGENTS_CREATE]: taking([newAgent], inWorkspace(noWorkspace, announced(agents.createAgent))),
    [IPC_CHANNELS.AGENTS_UPDATE]: taking(
      [text, agentUpdates, agentUpdates.pick({ systemPrompt: true, schedules: true }).optional()],
      inWorkspace(noWorkspace, announced(agents.updateAgent)),
    ),
    [IPC_CHANNELS.AGENTS_DELETE]: taking([text], inWorkspace(no, announced(agents.deleteAgent))),
    [IPC_CHANNELS.GOALS_LIST]: taking([text], inWorkspace(none, listGoals)),
    [IPC_CHANNELS.GOALS_CREATE]: taking([text, newObjective], inWorkspace(noWorkspace, agents.createObjective)),
    [IPC_CHANNELS.GOALS_UPDATE_STATUS]: taking(
      [text, text, objectiveStatus],
      inWorkspace(nothing, agents.updateObjectiveStatus),
    ),
    [IPC_CHANNELS.GOALS_DELETE]: taking([text, text], inWorkspace(no, agents.deleteObjective)),
    [IPC_CHANNELS.GOALS_ADD_KR]: taking([text, text, newKeyResult], inWorkspace(nothing, agents.addKeyResult)),
    [IPC_CHANNELS.GOALS_CHECK_IN]: taking(
      [text, text, text, z.number(), text.optional()],
      inWorkspace(nothing, agents.checkInKeyResult),
    ),
  } satisfies Partial<Handlers>;
}
