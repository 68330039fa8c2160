export * from './identifiers.ts';
export * from './manager.ts';
export { credentialFiles } from './storage.ts';
