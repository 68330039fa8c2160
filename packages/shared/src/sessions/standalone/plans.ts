import { existsSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { atomicWriteFileSync, firstFreeName, isEntryName } from '../../utils/index.ts';
import { ensureSessionDir, getSessionPlansPath, listPlanFileNames } from '../folders.ts';
import { SESSION_ID_PATTERN } from '../ids.ts';

// A session's plans are Markdown files. Agents write such files too, in any format, so reading accepts any text.

export interface PlanRecord {
  id: string;
  title: string;
  state: PlanState;
  /** The text of the section "Summary". */
  context: string;
  steps: PlanStep[];
  refinementHistory?: { round: number; feedback: string; questions?: string[] }[];
  refinementRound: number;
  createdAt: number;
  updatedAt: number;
}

const planStates = ['creating', 'refining', 'ready', 'executing', 'completed', 'cancelled'] as const;
export type PlanState = (typeof planStates)[number];

export interface PlanStep {
  id: string;
  description: string;
  status: 'pending' | 'in_progress' | 'completed';
  /** The tools that the step uses. */
  details?: string;
}

export interface PlanFileInfo {
  /** The file's name without ".md". All functions of this module use names in this form. */
  name: string;
  path: string;
  /** 0 if the file was deleted while the list was being created. */
  modifiedAt: number;
}

/** Returns the session's plans, with the most recently changed one first. */
export function listPlanFiles(workspaceRoot: string, sessionId: string): PlanFileInfo[] {
  const folder = getSessionPlansPath(workspaceRoot, sessionId);
  return listPlanFileNames(workspaceRoot, sessionId)
    .map((fileName) => {
      const path = join(folder, fileName);
      const modifiedAt = statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0;
      return { name: withoutEnding(fileName), path, modifiedAt };
    })
    .toSorted((a, b) => b.modifiedAt - a.modifiedAt);
}

export function getMostRecentPlanFile(workspaceRoot: string, sessionId: string): PlanFileInfo | null {
  return listPlanFiles(workspaceRoot, sessionId)[0] ?? null;
}

/** Writes a plan and returns the path of its file. Without a name, the file is named after the date and the title. */
export function savePlanToFile(workspaceRoot: string, sessionId: string, plan: PlanRecord, name?: string): string {
  const folder = getSessionPlansPath(workspaceRoot, sessionId);
  const path = planFile(workspaceRoot, sessionId, name ?? generatePlanFileName(plan, folder));
  if (!path) throw new Error(`No place for a plan: "${name}" of session "${sessionId}"`);
  ensureSessionDir(workspaceRoot, sessionId);
  atomicWriteFileSync(path, formatPlanAsMarkdown(plan));
  return path;
}

export function loadPlanFromFile(workspaceRoot: string, sessionId: string, name: string): PlanRecord | null {
  const path = planFile(workspaceRoot, sessionId, name);
  return path === null ? null : loadPlanFromPath(path);
}

export function loadPlanFromPath(path: string): PlanRecord | null {
  let text;
  try {
    text = readFileSync(path, 'utf8');
  } catch {
    return null;
  }
  return parsePlanFromMarkdown(text, withoutEnding(basename(path)) || 'unknown');
}

/** Returns false if the file does not exist. */
export function deletePlanFile(workspaceRoot: string, sessionId: string, name: string): boolean {
  const path = planFile(workspaceRoot, sessionId, name);
  if (!path || !existsSync(path)) return false;
  rmSync(path);
  return true;
}

export function generatePlanFileName(plan: PlanRecord, plansFolder: string): string {
  const today = new Date().toISOString().slice(0, 10);
  const subject = plan.title || firstCharacters(plan.context, 50) || 'untitled';
  return firstFreeName(`${today}-${toFileNamePart(subject)}`, (name) => existsSync(join(plansFolder, `${name}.md`)));
}

export function formatPlanAsMarkdown(plan: PlanRecord): string {
  const { title, state, context, steps, refinementHistory = [], createdAt, updatedAt } = plan;
  return [
    `# ${title}`,
    '',
    `**Status:** ${state}`,
    `**Created:** ${new Date(createdAt).toISOString()}`,
    ...(updatedAt === createdAt ? [] : [`**Updated:** ${new Date(updatedAt).toISOString()}`]),
    '',
    ...(context ? ['## Summary', '', context, ''] : []),
    '## Steps',
    '',
    ...steps.flatMap(formatStep),
    '',
    ...(refinementHistory.length > 0 ? ['## Refinement History', ''] : []),
    ...refinementHistory.flatMap(({ round, feedback, questions = [] }) => [
      `### Round ${round}`,
      `**Feedback:** ${feedback}`,
      ...(questions.length > 0 ? [`**Questions:** ${questions.join(', ')}`] : []),
      '',
    ]),
  ].join('\n');
}

/**
 * Reads a plan from any text. Parts that are missing get a default. Times, tools and the refinement history are not
 * read.
 */
export function parsePlanFromMarkdown(text: string, id: string): PlanRecord {
  const lines = text.split(/\r?\n/);
  const afterFirst = (start: string) =>
    lines
      .find((line) => line.startsWith(start))
      ?.slice(start.length)
      .trim();
  const summaryAt = lines.indexOf('## Summary');
  const stepsAt = lines.indexOf('## Steps');
  const state = afterFirst('**Status:**');
  const now = Date.now();
  return {
    id,
    title: afterFirst('# ') ?? 'Untitled Plan',
    state: planStates.find((known) => known === state) ?? 'ready',
    context:
      summaryAt >= 0 && stepsAt >= 0
        ? lines
            .slice(summaryAt + 2, stepsAt)
            .join('\n')
            .trim()
        : '',
    steps: stepsAt >= 0 ? parseSteps(lines.slice(stepsAt + 2)) : [],
    refinementRound: 0,
    createdAt: now,
    updatedAt: now,
  };
}

const inProgressMark = ' *(in progress)*';

function formatStep({ description, status, details }: PlanStep): string[] {
  const box = status === 'completed' ? '[x]' : '[ ]';
  const line = `- ${box} ${description}${status === 'in_progress' ? inProgressMark : ''}`;
  return details ? [line, `  - Tools: ${details}`] : [line];
}

function parseSteps(lines: string[]): PlanStep[] {
  const end = lines.findIndex((line) => line === '' || line.startsWith('##'));
  return lines
    .slice(0, end < 0 ? undefined : end)
    .filter((line) => line.startsWith('- ['))
    .map((line, index) => ({
      id: `step-${index + 1}`,
      description: line
        .replace(/^- \[[ x]\] /, '')
        .replace(inProgressMark, '')
        .trim(),
      status: line.startsWith('- [x]') ? 'completed' : line.includes(inProgressMark.trim()) ? 'in_progress' : 'pending',
    }));
}

/** Returns the path of the plan's file, or null if the id or the name would lead out of the session's folder. */
function planFile(workspaceRoot: string, sessionId: string, name: string): string | null {
  if (!SESSION_ID_PATTERN.test(sessionId) || !isEntryName(name)) return null;
  return join(getSessionPlansPath(workspaceRoot, sessionId), `${name}.md`);
}

function withoutEnding(fileName: string): string {
  return fileName.replace(/\.md$/, '');
}

/** Keeps letters of all scripts. Removes characters that a file system may refuse. */
function toFileNamePart(text: string): string {
  const name = text
    .toLowerCase()
    .replace(/[/\\:*?"<>|\p{Cc}]/gu, '')
    .replace(/[\s-]+/g, '-')
    .replace(/^-|-$/g, '');
  return firstCharacters(name, 40).replace(/-$/, '');
}

/** Returns the first characters. Counts code points, so that no emoji is cut in half. */
function firstCharacters(text: string, count: number): string {
  return [...text].slice(0, count).join('');
}
