export * from './config.ts';
export * from './entries.ts';
export * from './tree.ts';
export * from './values.ts';
