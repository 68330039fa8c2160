import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { LabelConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { migrateLabelColors } from '../colors/index.ts';
import { writtenColor } from '../colors/schema.ts';
import { createLogger, hasEntries, readJsonFileSync, toFreeId, writeJsonFileSync } from '../utils/index.ts';
import { listOf, optional, refuseDamagedFile, standIn, withLeftOut } from '../validation/index.ts';
import { getDefaultLabelConfig, LABEL_CONFIG_FILE, type WorkspaceLabelConfig } from './config.ts';
import { collectAllIds, findLabelById, flattenLabels } from './tree.ts';

const log = createLogger('labels');

export { CreateLabelInputSchema, validateLabels, validateLabelsContent } from './validate.ts';

/**
 * Reads a workspace's labels. Skips invalid entries, which stay in the file. Returns the built-in labels if the file
 * cannot be read.
 */
export function loadLabelConfig(workspaceRoot: string): WorkspaceLabelConfig {
  const file = join(workspaceRoot, LABEL_CONFIG_FILE);
  if (!existsSync(file)) {
    const config = getDefaultLabelConfig();
    if (hasEntries(workspaceRoot)) saveLabelConfig(workspaceRoot, config);
    return config;
  }
  let config: WorkspaceLabelConfig;
  try {
    config = readLabelFile(file);
  } catch (error) {
    log.debug('Failed to parse config:', error);
    return standIn(getDefaultLabelConfig());
  }
  if (migrateLabelColors(config)) {
    log.debug('Migrated old color format, writing back');
    try {
      saveLabelConfig(workspaceRoot, config);
    } catch {
      // `saveLabelConfig` has logged the error. The labels are usable anyway, and the next load tries again.
    }
  }
  return config;
}

/**
 * Throws if the existing file is damaged. For a damaged file, `loadLabelConfig` returns the built-in labels, and saving
 * those would overwrite the user's labels.
 */
export function saveLabelConfig(workspaceRoot: string, config: WorkspaceLabelConfig): void {
  refuseDamagedFile(workspaceRoot, LABEL_CONFIG_FILE, readLabelFile);
  try {
    writeJsonFileSync(join(workspaceRoot, LABEL_CONFIG_FILE), withLeftOut(config));
  } catch (error) {
    log.debug('Failed to save config:', error);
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

export function isValidLabelId(workspaceRoot: string, labelId: string): boolean {
  return getLabel(workspaceRoot, labelId) !== null;
}

const text = optional(z.string());

/** A schema for a list. Also accepts a single entry instead of a list. */
const looseListOf = <Entry>(schema: z.ZodType<Entry>) =>
  z.preprocess(
    (value) => (Array.isArray(value) || value === undefined ? value : [value].filter((entry) => entry !== null)),
    listOf(schema).optional(),
  );

const ruleSchema = z.looseObject({ pattern: z.string(), flags: text, valueTemplate: text, description: text });

/** Checks only the fields that the rest of the code relies on. `validate.ts` reports further errors. */
const labelSchema: z.ZodType<LabelConfig> = z
  .looseObject({
    id: z.string().catch(''),
    name: z.string().catch(''),
    color: optional(writtenColor),
    icon: text,
    valueType: optional(z.enum(['string', 'number', 'date'])),
    autoRules: looseListOf(ruleSchema),
    get children() {
      return looseListOf(labelSchema);
    },
  })
  .refine(({ id, name }) => id || name);

const labelFile = z.looseObject({ version: z.number().catch(1), labels: listOf(labelSchema) });

function readLabelFile(file: string): WorkspaceLabelConfig {
  const config = labelFile.parse(readJsonFileSync(file));
  for (const label of flattenLabels(config.labels)) {
    label.id ||= toFreeId(label.name, 'label', collectAllIds(config.labels));
  }
  return config;
}
