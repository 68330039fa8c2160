export { hasCode, reasonOf } from './errors.ts';
export { isRecord } from './records.ts';
export { normalizePathForComparison, pathStartsWith } from './paths.ts';
export { capitalize } from './text.ts';
