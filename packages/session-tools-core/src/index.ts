export type { SessionToolContext } from './context.ts';
export * from './session-scoped-tools.ts';
export * from './table.ts';
