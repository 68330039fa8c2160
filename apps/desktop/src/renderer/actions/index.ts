export { type ActionDefinition, type ActionId, actionList, actionsByCategory, getAction } from './definitions.ts';
export { ActionRegistryProvider, getHotkeyDisplay, useAction, useActionLabel, useActionRegistry } from './provider.tsx';
