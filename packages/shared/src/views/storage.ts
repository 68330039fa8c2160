import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ViewConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { LABEL_CONFIG_FILE } from '../labels/index.ts';
import { debug, readJsonFileSync, writeJsonFileSync } from '../utils/index.ts';
import { refuseDamagedFile } from '../validation/index.ts';

/** In a workspace's folder. */
export const VIEWS_FILE = 'views.json';

/** Members that are not named here stay in the file, and so do entries that are no views. */
const viewsFile = z.looseObject({ views: z.array(z.unknown()).optional() });
type ViewsFile = z.infer<typeof viewsFile>;

export const viewSchema = z.looseObject({ id: z.string(), name: z.string(), expression: z.string() });

export function getDefaultViews(): ViewConfig[] {
  return [
    {
      id: 'view-new',
      name: 'New',
      description: 'Sessions with unread messages',
      color: 'accent',
      expression: 'hasUnread == true',
    },
    {
      id: 'view-plan',
      name: 'Plan',
      description: 'Sessions with a pending plan awaiting approval',
      color: 'info',
      expression: 'hasPendingPlan == true',
    },
    {
      id: 'view-explore',
      name: 'Explore',
      description: 'Sessions in Explore (read-only) mode',
      color: 'foreground/50',
      expression: 'permissionMode == "safe"',
    },
    {
      id: 'view-processing',
      name: 'Processing',
      description: 'Sessions where the agent is currently running',
      color: 'success',
      expression: 'isProcessing == true',
    },
  ];
}

/** A workspace's views, read anew at each call. A damaged file gives the built-in ones, and stays as it is. */
export function listViews(workspaceRoot: string): ViewConfig[] {
  return (loadViewsConfig(workspaceRoot).views ?? []).filter(isView);
}

/** Fails when the file is damaged: whoever listed the views was given the built-in ones in their place. */
export function saveViews(workspaceRoot: string, views: ViewConfig[]): void {
  refuseDamagedFile(workspaceRoot, VIEWS_FILE, readViewsFile);
  const content = loadViewsConfig(workspaceRoot);
  const unlisted = (content.views ?? []).filter((entry) => !isView(entry));
  saveViewsConfig(workspaceRoot, { ...content, views: [...views, ...unlisted] });
}

function loadViewsConfig(workspaceRoot: string): ViewsFile {
  const file = join(workspaceRoot, VIEWS_FILE);
  if (!existsSync(file)) return migrateFromSmartLabels(workspaceRoot) ?? seedDefaults(workspaceRoot);
  try {
    return readViewsFile(file);
  } catch (error) {
    debug('[loadViewsConfig] Failed to parse config:', error);
    return { version: 1, views: getDefaultViews() };
  }
}

function saveViewsConfig(workspaceRoot: string, content: ViewsFile): ViewsFile {
  try {
    writeJsonFileSync(join(workspaceRoot, VIEWS_FILE), content);
    return content;
  } catch (error) {
    debug('[saveViewsConfig] Failed to save config:', error);
    throw error;
  }
}

function seedDefaults(workspaceRoot: string): ViewsFile {
  debug('[loadViewsConfig] No config found, seeding with default views');
  return saveViewsConfig(workspaceRoot, { version: 1, views: getDefaultViews() });
}

const labelsWithViews = z.looseObject({ smartLabels: z.array(z.unknown()) });

/** Earlier versions kept views among the labels, as "smart labels". */
function migrateFromSmartLabels(workspaceRoot: string): ViewsFile | null {
  const labelFile = join(workspaceRoot, LABEL_CONFIG_FILE);
  let old: z.infer<typeof labelsWithViews>;
  try {
    old = labelsWithViews.parse(readJsonFileSync(labelFile));
  } catch {
    return null; // most workspaces have none
  }
  const { smartLabels, ...rest } = old;
  const views = smartLabels.map((entry) =>
    isView(entry) ? { ...entry, id: entry.id.replace(/^smart-/, 'view-') } : entry,
  );
  const content = saveViewsConfig(workspaceRoot, { version: 1, views });
  try {
    writeJsonFileSync(labelFile, rest);
  } catch (error) {
    debug('[loadViewsConfig] The smart labels were moved, and also stay in the label file:', error);
  }
  debug('[loadViewsConfig] Migrated from legacy smartLabels');
  return content;
}

function readViewsFile(file: string): ViewsFile {
  const content = viewsFile.safeParse(readJsonFileSync(file));
  if (!content.success) throw new Error('No list of views');
  return content.data;
}

function isView(entry: unknown): entry is ViewConfig {
  return viewSchema.safeParse(entry).success;
}
