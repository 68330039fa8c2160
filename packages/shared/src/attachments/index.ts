export * from './file-types.ts';
export * from './image-limits.ts';
export * from './file-limit.ts';
export * from './read-attachment.ts';
export * from './relative-paths.ts';
