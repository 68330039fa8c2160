/*
 * Turns a validation result into plain lines: a verdict, then the errors with their suggestions
 * and the warnings, where an empty section is left out with its heading.
 */
import type { ValidationIssue, ValidationResult } from '@zorva-agent/shared/validation';

/** Returns the result of a validation as a text for the agent. */
export function formatReport({ valid, errors, warnings }: ValidationResult): string {
  const errorLines = errors.flatMap((error) => [
    lineOf(error),
    ...(error.suggestion ? [`    → ${error.suggestion}`] : []),
  ]);
  return [
    valid ? '✓ Validation passed' : '✗ Validation failed',
    ...(errors.length > 0 ? ['', 'Errors:', ...errorLines] : []),
    ...(warnings.length > 0 ? ['', 'Warnings:', ...warnings.map(lineOf)] : []),
  ].join('\n');
}

function lineOf({ file, path, message }: ValidationIssue): string {
  // An absent part also drops its colon: the file "a.json" and the message "Bad", without a path,
  // give "a.json: Bad".
  return `  - ${[file, path, message].filter(Boolean).join(': ')}`;
}
