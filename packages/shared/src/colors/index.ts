export * from './formats.ts';
export * from './display.ts';
export * from './migration.ts';
