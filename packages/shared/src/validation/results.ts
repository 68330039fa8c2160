/** The result of checking configuration files. */
export interface ValidationResult {
  /** True if there are no errors, so that the files can be used. */
  valid: boolean;
  errors: ValidationIssue[];
  warnings: ValidationIssue[];
}

export interface ValidationIssue {
  /**
   * The path relative to the workspace's folder or to the configuration folder, such as "sources/github/config.json".
   */
  file: string;
  /** The position in the file. Empty if the issue concerns the whole file. */
  path: string;
  message: string;
  severity: 'error' | 'warning';
  suggestion?: string;
}

/** Returns two functions that create the errors and warnings for one file. */
export function issuesOf(file: string) {
  const issue =
    (severity: ValidationIssue['severity']) =>
    (path: string, message: string, suggestion?: string): ValidationIssue => ({
      file,
      path,
      message,
      severity,
      ...(suggestion !== undefined && { suggestion }),
    });
  return { error: issue('error'), warning: issue('warning') };
}

export function toResult(issues: ValidationIssue[]): ValidationResult {
  const errors = issues.filter(({ severity }) => severity === 'error');
  return { valid: errors.length === 0, errors, warnings: issues.filter(({ severity }) => severity === 'warning') };
}

export function joinResults(results: ValidationResult[]): ValidationResult {
  return toResult(results.flatMap(({ errors, warnings }) => [...errors, ...warnings]));
}

/** Returns the result as text for the agent. */
export function formatValidationResult({ valid, errors, warnings }: ValidationResult): string {
  if (valid && warnings.length === 0) return 'All configuration files are valid.';
  return [
    valid ? 'Configuration is valid with warnings:' : 'Configuration has errors:',
    '',
    ...(errors.length > 0 ? ['**Errors:**', ...errors.flatMap(formatIssue), ''] : []),
    ...(warnings.length > 0 ? ['**Warnings:**', ...warnings.flatMap(formatIssue)] : []),
  ].join('\n');
}

function formatIssue({ file, path, message, suggestion }: ValidationIssue): string[] {
  const line = `- \`${file}\` at \`${path}\`: ${message}`;
  return suggestion ? [line, `  → ${suggestion}`] : [line];
}
