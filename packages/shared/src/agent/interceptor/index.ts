// A module of ours in the runtime's process (`preload.ts`, a separate bundle) intercepts the requests of the Claude
// runtime. It stores its results in files. The main process reads them through these exports.
export { getLastApiError, messageOf, type LastApiError } from './api-errors.ts';
export { ANTHROPIC_URL, interceptorEnv } from './environment.ts';
export { saveSkillNames } from './skill-names.ts';
export * from './tool-metadata.ts';
