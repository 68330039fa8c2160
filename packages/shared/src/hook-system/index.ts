export type { HookSystemMetadataSnapshot } from './events.ts';
export { HookSystem } from './hook-system.ts';
