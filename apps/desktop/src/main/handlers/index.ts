/*
 * Collects the handlers of all feature modules in one object, keyed by channel, and registers each
 * of them with the bridge. The groups receive the same `services`, which is how they reach shared
 * objects such as the windows and sessions. Settings take another path: their channels are
 * excluded from the object's type, and `handleSettings` registers them at the end.
 */
import type { SettingRequests } from '../../shared/setting-requests.ts';
import type { Bridge } from '../bridge.ts';
import { agentHandlers } from './agents.ts';
import { appearanceHandlers } from './appearance.ts';
import { connectionHandlers } from './connections.ts';
import { draftHandlers } from './drafts.ts';
import { fileHandlers } from './files.ts';
import { mcpHandlers } from './mcp.ts';
import { orderingHandlers } from './ordering.ts';
import { sessionFileHandlers } from './session-files.ts';
import { sessionHandlers } from './sessions.ts';
import { handleSettings, preferencesHandlers } from './settings.ts';
import { signInHandlers } from './sign-ins.ts';
import { skillHandlers } from './skills.ts';
import { sourceHandlers } from './sources.ts';
import { systemHandlers } from './system.ts';
import type { Handlers, Services } from './types.ts';
import { updateHandlers } from './updates.ts';
import { windowHandlers } from './windows.ts';
import { workspaceImageHandlers } from './workspace-images.ts';
import { workspaceSettingsHandlers } from './workspace-settings.ts';
import { workspaceHandlers } from './workspaces.ts';

/**
 * Registers all handlers. Call this once, before the first window opens. If a channel has no handler, the type checker
 * reports it.
 */
export function registerIpcHandlers(bridge: Bridge, services: Services): void {
  // Each channel must belong to one group only, because a later spread replaces an earlier handler
  // without an error. The group functions run once here, so state that they create, such as the
  // map of watchers in `sessionFileHandlers`, serves all pages.
  const handlers: Omit<Handlers, keyof SettingRequests> = {
    ...agentHandlers(services),
    ...appearanceHandlers(services),
    ...connectionHandlers(services),
    ...draftHandlers(services),
    ...fileHandlers(services),
    ...mcpHandlers(),
    ...orderingHandlers(services),
    ...preferencesHandlers(),
    ...sessionFileHandlers(services),
    ...sessionHandlers(services),
    ...signInHandlers(services),
    ...skillHandlers(),
    ...sourceHandlers(services),
    ...systemHandlers(services),
    ...updateHandlers(services),
    ...windowHandlers(services),
    ...workspaceHandlers(services),
    ...workspaceImageHandlers(services),
    ...workspaceSettingsHandlers(services),
  };
  // The type parameter ties a channel to its own handler. With a plain union of channels, the type
  // checker could not tell that the two arguments belong together.
  const register = <Channel extends keyof typeof handlers>(channel: Channel) =>
    bridge.handle(channel, handlers[channel]);
  (Object.keys(handlers) as (keyof typeof handlers)[]).forEach(register);
  handleSettings(bridge, services);
}
