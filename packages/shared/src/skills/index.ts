export * from './front-matter.ts';
export * from './names.ts';
export { normalizeRequiredSources, parseSkillFile, SkillMetadataSchema } from './skill-file.ts';
export * from './storage.ts';
export * from './validators.ts';
