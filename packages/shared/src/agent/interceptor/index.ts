// The requests of the Claude runtime go through a module of ours in its process (`preload.ts`, a bundle of its own). What
// it learns there lies in files. This is what the main process sees of it.
export { getLastApiError, messageOf, type LastApiError } from './api-errors.ts';
export { ANTHROPIC_URL, interceptorEnv } from './environment.ts';
export { saveSkillNames } from './skill-names.ts';
export * from './tool-metadata.ts';
