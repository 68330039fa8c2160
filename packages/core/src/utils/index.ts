export { reasonOf } from './errors.ts';
export { normalizePathForComparison, pathStartsWith } from './paths.ts';
