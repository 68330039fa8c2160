/*
 * Reports problems in a views file, read from a workspace or passed as text. The schema covers the
 * shape, then a callback looks for repeated IDs and expressions that do not compile. Unlike
 * `viewSchema` in the storage code, it refuses an empty ID or name.
 */
import { join } from 'node:path';
import * as z from 'zod';
import { EntityColorSchema } from '../colors/schema.ts';
import { issuesOf, validateFile, validateJson, type ValidationResult } from '../validation/index.ts';
import { findExpressionFault } from './evaluate.ts';
import { VIEWS_FILE } from './storage.ts';

const ViewsFileSchema = z.object({
  views: z.array(
    z.object({
      id: z.string().min(1, 'View ID is required'),
      name: z.string().min(1, 'View name is required'),
      expression: z.string(),
      description: z.string().optional(),
      color: EntityColorSchema.optional(),
    }),
  ),
});

const { error, warning } = issuesOf(VIEWS_FILE);

export function validateViews(workspaceRoot: string): ValidationResult {
  return validateFile(
    join(workspaceRoot, VIEWS_FILE),
    VIEWS_FILE,
    warning('', 'Views file does not exist (using defaults)'),
    validateViewsContent,
  );
}

export function validateViewsContent(text: string): ValidationResult {
  // One view can yield two errors. Only later copies of an ID are reported: for the IDs a, b, a,
  // the last has index 2 but is first found at 0, so the error names `views[2].id`.
  return validateJson(text, VIEWS_FILE, ViewsFileSchema, ({ views }) =>
    views.flatMap(({ id, expression }, index) => {
      const fault = findExpressionFault(expression);
      return [
        ...(views.findIndex((view) => view.id === id) < index
          ? [error(`views[${index}].id`, `Duplicate view ID '${id}'`, 'Each view must have a unique ID')]
          : []),
        ...(fault === null
          ? []
          : [
              error(`views[${index}].expression`, `${fault} in: ${expression}`, 'Until then the view lists no session'),
            ]),
      ];
    }),
  );
}
