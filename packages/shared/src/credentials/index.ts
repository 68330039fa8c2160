export * from './identifiers.ts';
export * from './manager.ts';
