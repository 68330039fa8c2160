/*
 * Checks a workspace's status configuration in two stages: the schemas check the form of each
 * field, and findIssues then checks the rules that concern the list as a whole. validateStatuses
 * starts from the file in a workspace folder and passes its text to validateStatusesContent, which
 * can also be called directly with text that has not been saved. Both paths therefore apply the
 * same rules.
 */
import { join } from 'node:path';
import type { StatusConfig } from '@zorva-agent/core';
import * as z from 'zod';
import { EntityColorSchema } from '../colors/schema.ts';
import {
  issuesOf,
  validateFile,
  validateJson,
  type ValidationIssue,
  type ValidationResult,
} from '../validation/index.ts';
import { STATUS_ID } from './icons.ts';
import { REQUIRED_FIXED_STATUS_IDS, STATUS_CONFIG_FILE, type WorkspaceStatusConfig } from './storage.ts';

const StatusConfigSchema: z.ZodType<StatusConfig> = z.object({
  id: z.string().regex(STATUS_ID, 'Status ID must be lowercase alphanumeric with hyphens'),
  label: z.string().min(1, 'Status label is required'),
  color: EntityColorSchema.optional(),
  icon: z.string().optional(),
  category: z.enum(['open', 'closed']),
  isFixed: z.boolean(),
  isDefault: z.boolean(),
  order: z.int().min(0),
});

const WorkspaceStatusConfigSchema = z.object({
  version: z.int().min(1),
  statuses: z.array(StatusConfigSchema),
  defaultStatusId: z.string().min(1),
});

const { error, warning } = issuesOf(STATUS_CONFIG_FILE);

export function validateStatuses(workspaceRoot: string): ValidationResult {
  // The issue passed here is the result for a missing file. It is a warning with an empty path,
  // because it concerns the whole file and the defaults apply.
  return validateFile(
    join(workspaceRoot, STATUS_CONFIG_FILE),
    STATUS_CONFIG_FILE,
    warning(
      '',
      'Status config does not exist (using defaults)',
      'Statuses will use default configuration. Edit to customize.',
    ),
    validateStatusesContent,
  );
}

export function validateStatusesContent(text: string): ValidationResult {
  return validateJson(text, STATUS_CONFIG_FILE, WorkspaceStatusConfigSchema, findIssues);
}

function findIssues({ statuses, defaultStatusId }: WorkspaceStatusConfig): ValidationIssue[] {
  const ids = statuses.map(({ id }) => id);
  // A status counts as a duplicate if its ID occurs earlier in the list. For the IDs a, b, a, the
  // third has index 2 but is first found at 0, so one error results; three equal IDs give two
  // errors.
  const issues = [
    ...REQUIRED_FIXED_STATUS_IDS.filter((id) => !ids.includes(id)).map((id) =>
      error(
        'statuses',
        `Required fixed status '${id}' is missing`,
        `Add the '${id}' status - it's required for the system to function`,
      ),
    ),
    ...ids
      .filter((id, index) => ids.indexOf(id) < index)
      .map((id) => error(`statuses[id=${id}]`, `Duplicate status ID '${id}'`, 'Each status must have a unique ID')),
  ];
  if (!ids.includes(defaultStatusId)) {
    issues.push(
      error(
        'defaultStatusId',
        `Default status '${defaultStatusId}' does not exist in statuses array`,
        'Set defaultStatusId to an existing status ID (typically "todo")',
      ),
    );
  }
  // Looks only at required statuses that are present, since a missing one already has its error
  // above.
  for (const { id, isFixed } of statuses) {
    if (isFixed || !REQUIRED_FIXED_STATUS_IDS.includes(id)) continue;
    issues.push(
      warning(
        `statuses[id=${id}].isFixed`,
        `Status '${id}' should have isFixed: true`,
        'This is a required system status and should be marked as fixed',
      ),
    );
  }
  // The schema accepts an empty list, which ends up here and gives both this error and the warning
  // below.
  if (!statuses.some(({ category }) => category === 'open')) {
    issues.push(error('statuses', 'No status with category "open" - sessions will not appear in inbox'));
  }
  if (!statuses.some(({ category }) => category === 'closed')) {
    issues.push(warning('statuses', 'No status with category "closed" - sessions cannot be archived'));
  }
  return issues;
}
