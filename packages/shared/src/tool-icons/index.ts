export * from './cli-icon-resolver.ts';
export * from './command-names.ts';
export * from './folder.ts';
export * from './icon-encoder.ts';
export * from './validation.ts';
