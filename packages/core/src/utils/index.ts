export { reasonOf } from './errors.ts';
export { normalizePathForComparison, pathStartsWith } from './paths.ts';
export { capitalize } from './text.ts';
