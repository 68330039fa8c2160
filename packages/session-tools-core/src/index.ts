export type { SessionToolContext } from './context.ts';
export { configureSessionTools } from './session-server.ts';
export { sessionTools } from './table.ts';
