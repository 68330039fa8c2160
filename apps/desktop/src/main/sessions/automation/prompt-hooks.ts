import type { PendingPrompt, Workspace } from '@zorva-agent/core';
import { loadSkillBySlug } from '@zorva-agent/shared/skills';
import { loadSource } from '@zorva-agent/shared/sources';
import { createLogger, cutText } from '@zorva-agent/shared/utils';
import type { SendMessage } from '../agent/sign-in-requests.ts';
import { findAutoLabels } from '../list/auto-labels.ts';
import { createSession } from '../list/creation.ts';
import type { SessionRegistry } from '../session/session-registry.ts';

const log = createLogger('session');

const NAME_LENGTH = 50;

/** Runs the prompt of a hook, schedule or heartbeat in a new session. Resolves when the agent has answered. */
export async function executePromptHook(
  registry: SessionRegistry,
  workspace: Pick<Workspace, 'id' | 'rootPath'>,
  pending: PendingPrompt,
  sendMessage: SendMessage,
  appendix = '',
): Promise<{ sessionId: string }> {
  const { prompt, permissionMode, agentPermissionMode, agentSlug } = pending;
  const text = appendix ? `${prompt}\n\n${appendix}` : prompt;
  // The labels are set at creation, because labels that are added later count as a change and could start the hook
  // again.
  const labels = [...new Set([...(pending.labels ?? []), ...findAutoLabels(workspace.rootPath, text)])];
  const mentioned = resolveHookMentions(workspace.rootPath, pending.mentions);
  const sourceSlugs = [...mentioned.sourceSlugs, ...(pending.agentSourceSlugs ?? [])];
  const skillSlugs = [...mentioned.skillSlugs, ...(pending.agentSkillSlugs ?? [])];
  const session = await createSession(registry, workspace.id, {
    name: `${agentSlug ? `[${agentSlug}]` : 'Hook:'} ${shorten(prompt)}`,
    labels: labels.length > 0 ? labels : undefined,
    // The workspace's default mode is not used, because it may allow changes, and nobody watches this session.
    permissionMode: agentPermissionMode ?? permissionMode ?? 'safe',
    enabledSourceSlugs: sourceSlugs.length > 0 ? sourceSlugs : undefined,
    model: pending.agentModel,
    llmConnection: pending.agentLlmConnection,
    agentSlug,
  });
  session.tell({ type: 'session_created' });
  await sendMessage(session, text, { skillSlugs });
  return { sessionId: session.id };
}

/** Finds the mentioned sources and skills. If a source and a skill have the same name, the source is used. */
function resolveHookMentions(workspaceRoot: string, mentions: string[]) {
  const sourceSlugs = mentions.filter((slug) => loadSource(workspaceRoot, slug));
  const others = mentions.filter((slug) => !sourceSlugs.includes(slug));
  const skillSlugs = others.filter((slug) => loadSkillBySlug(workspaceRoot, slug));
  const unknown = others.filter((slug) => !skillSlugs.includes(slug));
  if (unknown.length > 0) log.warn(`A prompt mentions what is neither a source nor a skill: ${unknown.join(', ')}`);
  return { sourceSlugs, skillSlugs };
}

function shorten(prompt: string): string {
  return prompt.length <= NAME_LENGTH ? prompt : `${cutText(prompt, NAME_LENGTH)}...`;
}
