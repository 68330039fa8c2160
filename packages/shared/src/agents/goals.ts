/*
 * Stores an agent's objectives in `goals.json` in its folder and turns the active ones into text
 * for the prompt. The functions that change something go through `changeGoals`, which reads the
 * file, lets them alter the objects in place and saves the whole list. Single invalid values get a
 * fallback or are left out, and saving puts the left out entries back. A damaged file looks empty
 * to readers, but stops any change.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { CheckIn, KeyResult, Objective, ObjectiveStatus } from '@zorva-agent/core';
import * as z from 'zod';
import { asFact } from '../prompts/index.ts';
import { createLogger } from '../utils/index.ts';
import { ifGiven, listOf, optional, standIn, withLeftOut } from '../validation/index.ts';
import { getAgentFolder, invalidSlugError, writeAgentFile } from './storage.ts';

const log = createLogger('agents');

export interface Goals {
  objectives: Objective[];
}

type NewKeyResult = Pick<KeyResult, 'title' | 'targetValue' | 'unit'>;

/**
 * Loose, like the shapes below, so that fields unknown to this code survive a save.
 */
const checkInShape = z.looseObject({
  id: z.string(),
  value: z.number(),
  note: optional(z.string()),
  sessionId: optional(z.string()),
  createdAt: z.number(),
});

/**
 * `id`, `title` and `targetValue` have no fallback. Without a valid one of each, the key result is
 * left out of the list.
 */
const keyResultShape = z.looseObject({
  id: z.string(),
  title: z.string(),
  targetValue: z.number(),
  currentValue: z.number().catch(0),
  unit: z.string().catch(''),
  checkInHistory: listOf(checkInShape).catch([]),
});

const objectiveShape = z.looseObject({
  id: z.string(),
  title: z.string(),
  agentSlug: z.string().catch(''),
  status: z.enum(['active', 'completed', 'paused']).catch('active'),
  keyResults: listOf(keyResultShape).catch([]),
  dueDate: optional(z.number()),
  createdAt: z.number().catch(0),
  updatedAt: z.number().catch(0),
});

const goalsShape = z.looseObject({ objectives: ifGiven(listOf(objectiveShape)).transform((list = []) => list) });

export function getGoalsPath(workspaceId: string, agentSlug: string): string | null {
  // A null folder is passed on. Reading then gives no goals, and saving throws.
  const folder = getAgentFolder(workspaceId, agentSlug);
  return folder && join(folder, 'goals.json');
}

/** Returns no objectives if the file is missing or cannot be read. */
export function loadGoals(workspaceId: string, agentSlug: string): Goals {
  return readGoals(getGoalsPath(workspaceId, agentSlug)) ?? standIn({ objectives: [] });
}

export function saveGoals(workspaceId: string, agentSlug: string, goals: Goals): void {
  const file = getGoalsPath(workspaceId, agentSlug);
  // A change for an invalid slug fails only here, because `readGoals` treats the missing path as
  // an empty list.
  if (!file) throw invalidSlugError(agentSlug);
  writeAgentFile(file, { ...goals, objectives: withLeftOut(goals.objectives) });
}

export function createObjective(
  workspaceId: string,
  agentSlug: string,
  { title, keyResults = [], dueDate }: { title: string; keyResults?: NewKeyResult[]; dueDate?: number },
): Objective {
  const now = Date.now();
  return changeGoals(workspaceId, agentSlug, (objectives) =>
    append(objectives, {
      id: randomUUID(),
      title,
      agentSlug,
      status: 'active',
      keyResults: keyResults.map(toKeyResult),
      dueDate,
      createdAt: now,
      updatedAt: now,
    }),
  );
}

export function updateObjectiveStatus(
  workspaceId: string,
  agentSlug: string,
  objectiveId: string,
  status: ObjectiveStatus,
): Objective | null {
  // `Object.assign` alters the stored object and returns it, so the result is truthy and the
  // change is saved.
  return changeObjective(workspaceId, agentSlug, objectiveId, (objective) => Object.assign(objective, { status }));
}

export function deleteObjective(workspaceId: string, agentSlug: string, objectiveId: string): boolean {
  return changeGoals(workspaceId, agentSlug, (objectives) => {
    const at = objectives.findIndex(({ id }) => id === objectiveId);
    if (at >= 0) objectives.splice(at, 1);
    // False for an unknown id, which also tells `changeGoals` to write nothing.
    return at >= 0;
  });
}

export function addKeyResult(
  workspaceId: string,
  agentSlug: string,
  objectiveId: string,
  options: NewKeyResult,
): KeyResult | null {
  return changeObjective(workspaceId, agentSlug, objectiveId, ({ keyResults }) =>
    append(keyResults, toKeyResult(options)),
  );
}

/** Adds a check-in to the key result. The value of this check-in becomes the current value of the key result. */
export function checkInKeyResult(
  workspaceId: string,
  agentSlug: string,
  objectiveId: string,
  keyResultId: string,
  value: number,
  note?: string,
  sessionId?: string,
): CheckIn | null {
  return changeObjective(workspaceId, agentSlug, objectiveId, ({ keyResults }) => {
    const keyResult = keyResults.find(({ id }) => id === keyResultId);
    // Null prevents the save, so the `updatedAt` that `changeObjective` has already set in memory
    // is not stored either.
    if (!keyResult) return null;
    keyResult.currentValue = value;
    return append(keyResult.checkInHistory, { id: randomUUID(), value, note, sessionId, createdAt: Date.now() });
  });
}

export function getActiveObjectives(workspaceId: string, agentSlug: string): Objective[] {
  return loadGoals(workspaceId, agentSlug).objectives.filter(({ status }) => status === 'active');
}

/**
 * Returns the progress in whole percent. Each key result counts at most 100%, so that a key result above its target
 * does not make up for one below its target.
 */
export function getObjectiveProgress({ keyResults }: Objective): number {
  const sum = keyResults.reduce((total, keyResult) => total + Math.min(shareOf(keyResult), 1), 0);
  // Without key results the division would be 0 / 0, which is NaN.
  return keyResults.length === 0 ? 0 : Math.round((sum / keyResults.length) * 100);
}

/** Includes the ids that the agent needs to report progress. Returns null if there is no active objective. */
export function formatGoalsForPrompt(workspaceId: string, agentSlug: string): string | null {
  const lines = getActiveObjectives(workspaceId, agentSlug).flatMap((objective) => [
    '',
    `Objective: ${objective.title} (${getObjectiveProgress(objective)}% complete) [id: ${objective.id}]`,
    ...(objective.dueDate === undefined ? [] : [`  Due: ${new Date(objective.dueDate).toISOString().slice(0, 10)}`]),
    ...objective.keyResults.map(formatKeyResult),
  ]);
  // `asFact` is applied to each line, because titles and units are free text. The two tags are
  // added outside it.
  return lines.length === 0 ? null : ['<agent_goals>', ...lines.map(asFact), '</agent_goals>'].join('\n');
}

/**
 * Shows the share without the cap: 30 of 20 is 150% here, but counts as 100% for the objective.
 */
function formatKeyResult(keyResult: KeyResult): string {
  const { id, title, currentValue, targetValue, unit } = keyResult;
  return `  - ${title}: ${currentValue}/${targetValue} ${unit} (${Math.round(shareOf(keyResult) * 100)}%) [id: ${id}]`;
}

function shareOf({ currentValue, targetValue }: KeyResult): number {
  // A target of 0 or less gives no progress. Dividing by 0 would give NaN or Infinity.
  return targetValue > 0 ? currentValue / targetValue : 0;
}

function toKeyResult({ title, targetValue, unit }: NewKeyResult): KeyResult {
  return { id: randomUUID(), title, targetValue, currentValue: 0, unit, checkInHistory: [] };
}

/**
 * `NoInfer` lets the list alone decide the type, so an unsuitable item is a type error.
 */
function append<Item>(list: Item[], item: NoInfer<Item>): Item {
  list.push(item);
  return item;
}

function changeObjective<Result>(
  workspaceId: string,
  agentSlug: string,
  objectiveId: string,
  change: (objective: Objective) => Result | null,
): Result | null {
  return changeGoals(workspaceId, agentSlug, (objectives) => {
    const objective = objectives.find(({ id }) => id === objectiveId);
    // The time is set before `change` runs, so an objective that is returned already has it.
    return objective ? change(Object.assign(objective, { updatedAt: Date.now() })) : null;
  });
}

/**
 * Applies `change` to the stored goals. Writes nothing if `change` returns null or false. Throws if the file is
 * damaged, so that nothing overwrites months of check-ins.
 */
function changeGoals<Result>(
  workspaceId: string,
  agentSlug: string,
  change: (objectives: Objective[]) => Result,
): Result {
  const file = getGoalsPath(workspaceId, agentSlug);
  // Read again for each change, so that edits made since the last call are kept. Reading and
  // saving have no `await` between them, so no other call in this process can come in between.
  const goals = readGoals(file);
  if (!goals) throw new Error(`${file} cannot be read, and is left as it is.`);
  const result = change(goals.objectives);
  // Saves `goals` and not the result, so `change` must alter the given array itself.
  if (result) saveGoals(workspaceId, agentSlug, goals);
  return result;
}

/** Returns null if the file is damaged. */
function readGoals(file: string | null): Goals | null {
  // A missing file is not a damaged one. The empty list lets the first objective create it.
  if (!file || !existsSync(file)) return { objectives: [] };
  try {
    // Throws for text that is not JSON and for JSON that is not an object. Both count as damaged.
    return goalsShape.parse(JSON.parse(readFileSync(file, 'utf8')));
  } catch (error) {
    log.debug(`Failed to load ${file}:`, error);
    return null;
  }
}
