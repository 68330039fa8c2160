/*
 * Rates the hand-off between two agents and plans what a bulk form changes in an agent. The
 * functions are pure: they return results for display or sending and leave the agents unchanged.
 * `relate` gets the overlaps from `compare` and derives score, band and warnings from them.
 * `planBulkChange` works on one agent, so a form for several needs one call for each.
 */
import type { AgentDefinition, PermissionMode } from '@zorva-agent/core';
import { PERMISSION_MODE_CONFIG } from '@zorva-agent/shared/permissions/modes';
import { permissionMode } from '@zorva-agent/shared/validation/values';
import { z } from 'zod';

// Calculates what the team page shows about the members of the team.

type Equipment = Pick<AgentDefinition, 'skillSlugs' | 'enabledSourceSlugs' | 'systemPrompt'>;

export type Band = 'high' | 'medium' | 'low';

export interface Relationship {
  sharedSkills: string[];
  sharedSources: string[];
  score: number;
  band: Band;
  handoffRiskFlags: string[];
}

/**
 * Takes the place of an undefined agent. Having no prompt, it raises the warning about
 * instructions when it is the receiver.
 */
const MISSING: Equipment = { skillSlugs: [], enabledSourceSlugs: [] };

/** Rates how well two agents fit if the first one passes its work on to the second. */
export function relate(from = MISSING, to = MISSING): Relationship {
  const skills = compare(from.skillSlugs, to.skillSlugs);
  const sources = compare(from.enabledSourceSlugs, to.enabledSourceSlugs);
  // A shared skill counts twice as much as a shared source. One of each makes 3 and reaches
  // "high", while a single skill makes 2 and stays "medium".
  const score = 2 * skills.shared.length + sources.shared.length;
  return {
    sharedSkills: skills.shared,
    sharedSources: sources.shared,
    score,
    band: score >= 3 ? 'high' : score > 0 ? 'medium' : 'low',
    handoffRiskFlags: [
      ...(sources.areApart ? ['参照ソースが重なっていない'] : []),
      ...(skills.areApart ? ['スキル共通点が少ない'] : []),
      ...(to.systemPrompt ? [] : ['受け側の指示文が未設定']),
    ],
  };
}

/**
 * Duplicates in `own` count once. Two lists are apart only if both have entries, so an agent
 * without skills raises no warning about them.
 */
function compare(own: string[], others: string[]) {
  const shared = [...new Set(own)].filter((slug) => others.includes(slug));
  return { shared, areApart: own.length > 0 && others.length > 0 && shared.length === 0 };
}

export const bulkForm = z.object({
  permissionMode: permissionMode.or(z.literal('keep')),
  model: z.string(),
  modelMode: z.enum(['unset-only', 'overwrite']),
  directive: z.string(),
  directiveMode: z.enum(['prepend', 'append', 'replace']),
});

export type BulkForm = z.infer<typeof bulkForm>;

/**
 * Planned with this form, an agent gets no changes and an empty update.
 */
export const EMPTY_BULK_FORM: BulkForm = {
  permissionMode: 'keep',
  model: '',
  modelMode: 'unset-only',
  directive: '',
  directiveMode: 'prepend',
};

type Settings = Pick<AgentDefinition, 'permissionMode' | 'model' | 'systemPrompt'>;

const DIRECTIVE_CHANGES = { prepend: '先頭追加', append: '末尾追加', replace: '置換' };

/**
 * Calculates what the form changes in one agent. The preview shows the texts in `changes`, and the main process
 * receives `update`.
 */
export function planBulkChange(agent: Settings, form: BulkForm): { changes: string[]; update: Partial<Settings> } {
  const changes: string[] = [];
  const update: Partial<Settings> = {};
  if (form.permissionMode !== 'keep' && form.permissionMode !== agent.permissionMode) {
    const nameOf = (mode: PermissionMode) => PERMISSION_MODE_CONFIG[mode].displayName;
    changes.push(`権限: ${nameOf(agent.permissionMode)} → ${nameOf(form.permissionMode)}`);
    update.permissionMode = form.permissionMode;
  }
  const model = form.model.trim();
  // In the mode `unset-only` an agent that already has a model keeps it.
  if (model && model !== agent.model && (form.modelMode === 'overwrite' || !agent.model)) {
    changes.push(`モデル: ${agent.model || '(未設定)'} → ${model}`);
    update.model = model;
  }
  const directive = form.directive.trim();
  if (directive) {
    const own = agent.systemPrompt;
    const parts = { prepend: [directive, own], append: [own, directive], replace: [directive] }[form.directiveMode];
    // The filter drops a missing prompt, so the directive then stands alone without blank lines
    // around it.
    const systemPrompt = parts.filter(Boolean).join('\n\n');
    changes.push(`方針プロンプト: ${DIRECTIVE_CHANGES[form.directiveMode]}`);
    // The text in `changes` is added even if the prompt stays the same. Replacing "X" with "X"
    // lists a change but leaves `update` empty.
    if (systemPrompt !== own) update.systemPrompt = systemPrompt;
  }
  return { changes, update };
}
