export * from './judgement.ts';
export * from './messages.ts';
export * from './path-hint.ts';
export * from './planted-code.ts';
export type { Shell } from './redirections.ts';
export type { BashRejectionReason } from './rejection.ts';
export * from './windows-paths.ts';
export * from './write-target.ts';
