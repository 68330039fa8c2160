import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { LabelConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { migrateLabelColors } from '../colors/index.ts';
import { debug, readJsonFileSync, writeJsonFileSync } from '../utils/index.ts';
import { refuseDamagedFile } from '../validation/index.ts';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE, type WorkspaceLabelConfig } from './config.ts';
import { findLabelById, flattenLabels } from './tree.ts';

export { CreateLabelInputSchema, validateLabels, validateLabelsContent } from './validate.ts';

/** A workspace's labels, read anew at each call. A damaged file gives the built-in ones, and stays as it is. */
export function loadLabelConfig(workspaceRoot: string): WorkspaceLabelConfig {
  const file = join(workspaceRoot, LABEL_CONFIG_FILE);
  if (!existsSync(file)) {
    debug('[loadLabelConfig] No config found, seeding with default labels');
    const config = getDefaultLabelConfig();
    saveLabelConfig(workspaceRoot, config);
    return config;
  }
  let config: WorkspaceLabelConfig;
  try {
    config = readLabelFile(file);
  } catch (error) {
    debug('[loadLabelConfig] Failed to parse config:', error);
    return getDefaultLabelConfig();
  }
  if (migrateLabelColors(config)) {
    debug('[loadLabelConfig] Migrated old color format, writing back');
    try {
      saveLabelConfig(workspaceRoot, config);
    } catch {
      // Logged there. The labels can be used all the same, and the next load tries again.
    }
  }
  return config;
}

/** Fails when the file that is there is damaged: whoever loaded it was given the built-in labels in its place. */
export function saveLabelConfig(workspaceRoot: string, config: WorkspaceLabelConfig): void {
  refuseDamagedFile(workspaceRoot, LABEL_CONFIG_FILE, readLabelFile);
  try {
    writeJsonFileSync(join(workspaceRoot, LABEL_CONFIG_FILE), config);
  } catch (error) {
    debug('[saveLabelConfig] Failed to save config:', error);
    throw error;
  }
}

export function listLabels(workspaceRoot: string): LabelConfig[] {
  return loadLabelConfig(workspaceRoot).labels;
}

export function listLabelsFlat(workspaceRoot: string): LabelConfig[] {
  return flattenLabels(listLabels(workspaceRoot));
}

export function getLabel(workspaceRoot: string, labelId: string): LabelConfig | null {
  return findLabelById(listLabels(workspaceRoot), labelId) ?? null;
}

/** Whether the workspace has the label. */
export function isValidLabelId(workspaceRoot: string, labelId: string): boolean {
  return getLabel(workspaceRoot, labelId) !== null;
}

/** As much as the code that walks the tree relies on. Whether the labels make sense is for the validator to say. */
const labelTree = z.array(
  z.object({
    id: z.string(),
    name: z.string(),
    autoRules: z.array(z.object({})).nullish(),
    get children(): z.ZodType {
      return labelTree.nullish();
    },
  }),
);

function readLabelFile(file: string): WorkspaceLabelConfig {
  const content = readJsonFileSync(file);
  if (!isLabelConfig(content)) throw new Error('Not a tree of labels');
  return content;
}

function isLabelConfig(content: unknown): content is WorkspaceLabelConfig {
  return z.object({ labels: labelTree }).safeParse(content).success;
}
