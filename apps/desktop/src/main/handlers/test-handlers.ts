import { rmSync } from 'node:fs';
import { ensureUsableConfig, getActiveWorkspace, getConfigPath } from '@zorva-agent/shared/config';
import { getCredentialManager } from '@zorva-agent/shared/credentials';
import { getDefaultWorkspacesDir } from '@zorva-agent/shared/workspaces';
import { onTestFinished } from 'vitest';
import { createAppBridge } from '../../bridge/create-app-bridge.ts';
import { Bridge, type BridgePage } from '../bridge.ts';
import { SessionManager } from '../sessions/session-manager.ts';
import { registerIpcHandlers } from './index.ts';
import type { Services } from './types.ts';

/**
 * For tests: starts the handlers as after the first start of the application, and returns the `appBridge` of a page.
 * Everything except the windows is real.
 */
export async function startHandlers() {
  for (const path of [getConfigPath(), getDefaultWorkspacesDir()]) rmSync(path, { recursive: true, force: true });
  await getCredentialManager().clearAll();
  ensureUsableConfig();
  const workspace = getActiveWorkspace();
  if (!workspace) throw new Error('The first start has made no workspace');

  /** The events that the page would receive. Each entry contains the channel and the values. */
  const events: unknown[][] = [];
  const record = (_to: unknown, ...event: unknown[]) => void events.push(event);
  const sessions = new SessionManager(record);
  onTestFinished(() => sessions.cleanup());
  const windows = {
    getWorkspaceForWindow: () => workspace.id,
    broadcastToAll: (...event: unknown[]) => record(null, ...event),
    sendToPage: record,
  };
  const handlers = new Map<string, (page: BridgePage, ...args: unknown[]) => unknown>();
  const services = { sessions, windows } as unknown as Services;
  registerIpcHandlers(new Bridge({ answer: (channel, handler) => void handlers.set(channel, handler) }), services);

  const openPage = (id: number) => {
    const page = { id, isReachable: true, send() {} };
    return createAppBridge({
      call: async (channel, ...args) => handlers.get(channel)?.(page, ...args),
      tell() {},
      hear: () => () => {},
      beforeEnd: () => () => {},
      versions: { runtime: '', engine: '', shell: '' },
    });
  };
  return { bridge: openPage(1), openPage, workspace, events };
}
