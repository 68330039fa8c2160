export type { SessionToolContext } from './context.ts';
export { configureSessionTools } from './session-scoped-tools.ts';
export { sessionTools } from './table.ts';
