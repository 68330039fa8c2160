export { normalizePathForComparison, pathStartsWith } from './paths.ts';
