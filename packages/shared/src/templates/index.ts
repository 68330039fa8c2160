export * from './loader.ts';
export * from './mustache.ts';
