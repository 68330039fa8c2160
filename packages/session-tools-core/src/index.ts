export type { SessionToolContext } from './context.ts';
export { configureSessionTools } from './session-scoped-tools.ts';
export { inProcessTools, sessionTools } from './table.ts';
