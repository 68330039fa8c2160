import type { ValidationIssue, ValidationResult } from '@zorva-agent/shared/validation';

/** Formats the result of a check for the model. */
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
  return `  - ${[file, path, message].filter(Boolean).join(': ')}`;
}
