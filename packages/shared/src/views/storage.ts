import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ViewConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { writtenColor } from '../colors/schema.ts';
import { LABEL_CONFIG_FILE } from '../labels/index.ts';
import { createLogger, hasEntries, isFolder, readJsonFileSync, writeJsonFileSync } from '../utils/index.ts';
import { ifGiven, listOf, optional, refuseDamagedFile, standIn, withLeftOut } from '../validation/index.ts';

const log = createLogger('views');

/** Relative to the workspace's folder. */
export const VIEWS_FILE = 'views.json';

/** Unknown fields of a view and invalid entries of the list stay in the file. */
export const viewSchema: z.ZodType<ViewConfig> = z.looseObject({
  id: z.string(),
  name: z.string(),
  expression: z.string(),
  description: optional(z.string()),
  color: optional(writtenColor),
});

const viewsFile = z.looseObject({ views: ifGiven(listOf(viewSchema)).transform((views = []) => views) });
type ViewsFile = z.infer<typeof viewsFile>;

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

/** Returns a workspace's views. If the file is damaged, returns the built-in views and does not change the file. */
export function listViews(workspaceRoot: string): ViewConfig[] {
  return loadViewsConfig(workspaceRoot).views;
}

/**
 * Throws if the existing file is damaged. For a damaged file, `listViews` returns the built-in views, and saving those
 * would overwrite the user's views.
 */
export function saveViews(workspaceRoot: string, views: ViewConfig[]): void {
  refuseDamagedFile(workspaceRoot, VIEWS_FILE, readViewsFile);
  const content = loadViewsConfig(workspaceRoot);
  content.views.splice(0, Infinity, ...views);
  saveViewsConfig(workspaceRoot, content);
}

function loadViewsConfig(workspaceRoot: string): ViewsFile {
  const file = join(workspaceRoot, VIEWS_FILE);
  if (!existsSync(file)) return migrateFromSmartLabels(workspaceRoot) ?? seedDefaults(workspaceRoot);
  try {
    return readViewsFile(file);
  } catch (error) {
    log.debug('Failed to parse config:', error);
    return { version: 1, views: standIn(getDefaultViews()) };
  }
}

function saveViewsConfig(workspaceRoot: string, content: ViewsFile): ViewsFile {
  try {
    // Writing would create the missing folder of a workspace whose drive is not connected, so this checks the folder
    // first.
    if (!isFolder(workspaceRoot)) throw new Error(`There is no folder ${workspaceRoot}`);
    writeJsonFileSync(join(workspaceRoot, VIEWS_FILE), withLeftOut(content));
    return content;
  } catch (error) {
    log.debug('Failed to save config:', error);
    throw error;
  }
}

function seedDefaults(workspaceRoot: string): ViewsFile {
  log.debug('No config found, seeding with default views');
  const content = { version: 1, views: getDefaultViews() };
  return hasEntries(workspaceRoot) ? saveViewsConfig(workspaceRoot, content) : content;
}

const labelsWithViews = z.looseObject({ smartLabels: listOf(viewSchema) });

/** Moves the "smart labels" into the views file. Earlier versions stored views under this name in the labels file. */
function migrateFromSmartLabels(workspaceRoot: string): ViewsFile | null {
  const labelFile = join(workspaceRoot, LABEL_CONFIG_FILE);
  let old: z.infer<typeof labelsWithViews>;
  try {
    old = labelsWithViews.parse(readJsonFileSync(labelFile));
  } catch {
    return null; // Most workspaces have no smart labels.
  }
  const { smartLabels, ...rest } = old;
  for (const view of smartLabels) view.id = view.id.replace(/^smart-/, 'view-');
  const content = saveViewsConfig(workspaceRoot, { version: 1, views: smartLabels });
  try {
    writeJsonFileSync(labelFile, rest);
  } catch (error) {
    log.debug('The smart labels were moved, and also stay in the label file:', error);
  }
  log.debug('Migrated from legacy smartLabels');
  return content;
}

function readViewsFile(file: string): ViewsFile {
  const content = viewsFile.safeParse(readJsonFileSync(file));
  if (!content.success) throw new Error('No list of views');
  return content.data;
}
