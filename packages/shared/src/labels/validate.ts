/*
 * Checks the labels config of a workspace. The zod schemas cover the shape of each label, and
 * three functions cover what depends on a label's position, on other labels or on the regex of a
 * rule. Those functions share one flat list of places, which pairs each label with its path so
 * that an issue can point at the exact entry. Duplicate ids are listed first, then depth, then
 * auto rules.
 */
import { join } from 'node:path';
import type { AutoLabelRule, CreateLabelInput, LabelConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { EntityColorSchema } from '../colors/schema.ts';
import {
  issuesOf,
  validateFile,
  validateJson,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import { validateAutoLabelRule } from './auto/validation.ts';
import { LABEL_CONFIG_FILE } from './config.ts';
import { isValidLabelIdFormat } from './tree.ts';

const MAX_LABEL_DEPTH = 5;

const AutoLabelRuleSchema: z.ZodType<AutoLabelRule> = z.object({
  pattern: z.string().min(1, 'Auto-label rule pattern is required'),
  flags: z.string().optional(),
  valueTemplate: z.string().optional(),
  description: z.string().optional(),
});

const LabelConfigSchema: z.ZodType<LabelConfig> = z.object({
  id: z
    .string()
    .refine(
      isValidLabelIdFormat,
      'Label ID must be a simple slug (lowercase alphanumeric + hyphens, e.g., "bug", "frontend")',
    ),
  name: z.string().min(1, 'Label name is required'),
  color: EntityColorSchema.optional(),
  icon: z.string().optional(),
  valueType: z.enum(['string', 'number', 'date']).optional(),
  autoRules: z.array(AutoLabelRuleSchema).optional(),
  // Is a getter because the schema contains itself. A plain property would read the constant while
  // its initializer still runs, which throws a ReferenceError.
  get children() {
    return z.array(LabelConfigSchema).optional();
  },
});

export const CreateLabelInputSchema: z.ZodType<CreateLabelInput> = z.object({
  name: z.string(),
  color: EntityColorSchema.optional(),
  valueType: z.enum(['string', 'number', 'date']).optional(),
  parentId: z.string().optional(),
});

const WorkspaceLabelConfigSchema = z.object({
  version: z.int().min(1),
  labels: z.array(LabelConfigSchema),
});

const issue = issuesOf(LABEL_CONFIG_FILE);

export function validateLabels(workspaceRoot: string): ValidationResult {
  return validateFile(
    join(workspaceRoot, LABEL_CONFIG_FILE),
    LABEL_CONFIG_FILE,
    issue.warning('', 'Labels config does not exist (no labels configured)'),
    validateLabelsContent,
  );
}

export function validateLabelsContent(text: string): ValidationResult {
  return validateJson(text, LABEL_CONFIG_FILE, WorkspaceLabelConfigSchema, ({ labels }) => {
    // Collects the labels into an array, because three checks go over them and a generator can be
    // read only once.
    const places = [...placesOf(labels)];
    return [...findDuplicates(places), ...places.flatMap(findTooDeep), ...places.flatMap(findWrongRules)];
  });
}

/** A label with its path in the file. The top level is level 1. */
interface Place {
  label: LabelConfig;
  path: string;
  level: number;
}

/** Yields every label, each one before its children. */
function* placesOf(labels: LabelConfig[], listPath = 'labels', level = 1): Generator<Place> {
  for (const [index, label] of labels.entries()) {
    // The first child of the second label gets "labels[1].children[0]" and level 2.
    const path = `${listPath}[${index}]`;
    yield { label, path, level };
    yield* placesOf(label.children ?? [], `${path}.children`, level + 1);
  }
}

function findDuplicates(places: Place[]): ValidationIssue[] {
  // One set serves the whole tree, so an id used under two different parents is a duplicate. The
  // first use is not reported; if "bug" occurs three times, the second and third place get an
  // error.
  const seen = new Set<string>();
  return places.flatMap(({ label: { id }, path }) => {
    if (!seen.has(id)) {
      seen.add(id);
      return [];
    }
    return issue.error(
      `${path}.id`,
      `Duplicate label ID '${id}' — IDs must be globally unique across the tree`,
      'Each label must have a unique ID regardless of nesting level',
    );
  });
}

function findTooDeep({ label, path, level }: Place): ValidationIssue[] {
  // Reports only at level 5, so a chain of seven labels yields one error, at the fifth, and not
  // one for each label beneath it. An empty list of children does not count as a further level.
  if (level !== MAX_LABEL_DEPTH || !label.children?.length) return [];
  return [
    issue.error(
      `${path}.children`,
      `Label tree exceeds maximum depth of ${MAX_LABEL_DEPTH} levels`,
      `Flatten the hierarchy — ${MAX_LABEL_DEPTH} levels should be sufficient for any organization scheme`,
    ),
  ];
}

function findWrongRules({ label, path }: Place): ValidationIssue[] {
  return (label.autoRules ?? []).flatMap(({ pattern, flags }, index) => {
    const { errors, warnings } = validateAutoLabelRule(pattern, flags);
    // All messages about a rule get this path, such as "labels[0].autoRules[1].pattern" for the
    // second rule of the first label.
    const rulePath = `${path}.autoRules[${index}].pattern`;
    return [
      ...errors.map((message) => issue.error(rulePath, message, 'Fix the regex pattern or remove the rule')),
      ...warnings.map((message) => issue.warning(rulePath, message)),
    ];
  });
}
