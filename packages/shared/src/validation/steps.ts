import { existsSync, readFileSync } from 'node:fs';
import { reasonOf } from '@zorva-agent/core/utils';
import type * as z from 'zod';
import { listFolders, safeJsonParse } from '../utils/index.ts';
import { issuesOf, joinResults, toResult, type ValidationIssue, type ValidationResult } from './results.ts';

// The shared steps of all validators for configuration files. An error in the content is returned in the result, not
// thrown.

/**
 * Checks a text before it is written as a configuration file. `findIssues` runs only if the schema accepts the content.
 */
export function validateJson<Value>(
  text: string,
  file: string,
  schema: z.ZodType<Value>,
  findIssues?: (value: Value) => ValidationIssue[],
): ValidationResult {
  let value: unknown;
  try {
    value = safeJsonParse(text);
  } catch (error) {
    return toResult([issuesOf(file).error('', `Invalid JSON: ${reasonOf(error)}`)]);
  }
  return validateValue(value, file, schema, findIssues);
}

export function validateValue<Value>(
  value: unknown,
  file: string,
  schema: z.ZodType<Value>,
  findIssues: (value: Value) => ValidationIssue[] = () => [],
): ValidationResult {
  const parsed = schema.safeParse(value);
  return toResult(parsed.success ? findIssues(parsed.data) : schemaErrorToIssues(parsed.error, file));
}

export function schemaErrorToIssues(error: z.ZodError, file: string): ValidationIssue[] {
  return error.issues.map(({ path, message }) => issuesOf(file).error(path.join('.') || 'root', message));
}

/** Reads a file and validates its text. If the file is missing, the result contains only `whenMissing`. */
export function validateFile(
  path: string,
  file: string,
  whenMissing: ValidationIssue,
  validate: (text: string) => ValidationResult,
  unreadable = 'Cannot read file',
): ValidationResult {
  if (!existsSync(path)) return toResult([whenMissing]);
  let text: string;
  try {
    text = readFileSync(path, 'utf8');
  } catch (error) {
    return toResult([issuesOf(file).error('', `${unreadable}: ${reasonOf(error)}`)]);
  }
  return validate(text);
}

/** Validates each folder inside a folder. Throws if that folder cannot be listed. */
export function validateFolders(
  folder: string,
  whenMissing: ValidationIssue,
  whenEmpty: ValidationIssue,
  validate: (name: string) => ValidationResult,
): ValidationResult {
  if (!existsSync(folder)) return toResult([whenMissing]);
  const names = listFolders(folder);
  return names.length > 0 ? joinResults(names.map(validate)) : toResult([whenEmpty]);
}
