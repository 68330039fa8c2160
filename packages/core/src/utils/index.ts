export * from './errors.ts';
export * from './records.ts';
export * from './paths.ts';
export * from './strip-markdown.ts';
export * from './text.ts';
export * from './text-encoding.ts';
