export * from './damaged-file.ts';
export * from './results.ts';
export * from './steps.ts';
export * from './values.ts';
