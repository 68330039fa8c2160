export { refuseDamagedFile } from './damaged-file.ts';
export {
  formatValidationResult,
  issuesOf,
  joinResults,
  toResult,
  type ValidationIssue,
  type ValidationResult,
} from './results.ts';
export { schemaErrorToIssues, validateFile, validateFolders, validateJson, validateValue } from './steps.ts';
export { ifGiven, listOf, optional, permissionMode, thinkingLevel, withLeftOut } from './values.ts';
