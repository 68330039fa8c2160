import type { SourceType } from '@zorva-agent/core';
import { isRecord, reasonOf } from '@zorva-agent/core/utils';
import { getSourceCredentialManager } from '@zorva-agent/shared/auth';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import {
  getDefaultPermissionsPath,
  getSourcePermissionsPath,
  getWorkspacePermissionsPath,
  readPermissionsFile,
} from '@zorva-agent/shared/permissions';
import {
  createSource,
  deleteSource,
  generateSourceSlug,
  loadSource,
  SourceTypeSchema,
} from '@zorva-agent/shared/sources';
import { isEntryName } from '@zorva-agent/shared/utils';
import { loadWorkspaceConfig, saveWorkspaceConfig } from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { loadPageSources, toPageConfig } from '../page-sources.ts';
import { flag, getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { asOutcome, ipcLog } from './replies.ts';
import type { Handlers, Services } from './types.ts';

/** Only checks that the value is an object, because `createSource` checks its fields. */
const block = z.custom<object>(isRecord).optional();
const blocks: Record<SourceType, typeof block> = { mcp: block, api: block, local: block };

const newSource = z.object({
  name: text.optional(),
  provider: text.default('custom'),
  type: SourceTypeSchema.default('mcp'),
  enabled: flag.default(true),
  ...blocks,
});

export function sourceHandlers({ windows }: Services) {
  const credentials = getSourceCredentialManager();
  return {
    [IPC_CHANNELS.SOURCES_GET]: taking([text], (_, workspaceId) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace ? loadPageSources(workspace.rootPath) : [];
    }),
    [IPC_CHANNELS.SOURCES_CREATE]: taking([text, newSource], async (_, workspaceId, input) => {
      const { rootPath } = getWorkspaceOrThrow(workspaceId);
      const name = input.name || 'New Source';
      // A source with the same slug may have existed, and its folder may have been deleted by hand. The new source must
      // not get its credential.
      await credentials.delete(rootPath, generateSourceSlug(rootPath, name));
      return toPageConfig(await createSource(rootPath, { ...input, name }));
    }),
    [IPC_CHANNELS.SOURCES_DELETE]: taking([text, text], async (_, workspaceId, slug) => {
      const { rootPath } = getWorkspaceOrThrow(workspaceId);
      if (!isEntryName(slug)) return;
      try {
        await credentials.delete(rootPath, slug);
      } finally {
        deleteSource(rootPath, slug);
      }
      if (removeFromDefaults(rootPath, slug)) windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
    }),
    [IPC_CHANNELS.SOURCES_START_OAUTH]: taking([text, text], (_, workspaceId, slug) =>
      asOutcome('Source OAuth failed', async () => {
        const source = loadSource(getWorkspaceOrThrow(workspaceId).rootPath, slug);
        if (source?.config.type !== 'mcp' || source.config.mcp.transport === 'stdio') {
          throw new Error('Source not found or not an MCP source');
        }
        const { success, error } = await credentials.authenticate(source);
        if (!success) throw new Error(error ?? 'OAuth authentication failed');
        ipcLog.info(`Source OAuth complete: ${slug}`);
      }),
    ),
    [IPC_CHANNELS.SOURCES_SAVE_CREDENTIALS]: taking([text, text, text], async (_, workspaceId, slug, value) => {
      const source = loadSource(getWorkspaceOrThrow(workspaceId).rootPath, slug);
      if (!source) throw new Error(`Source not found: ${slug}`);
      await credentials.save(source, { value });
      ipcLog.info(`Saved credentials for source: ${slug}`);
    }),

    [IPC_CHANNELS.SOURCES_GET_PERMISSIONS]: taking([text, text], (_, workspaceId, slug) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace && isEntryName(slug)
        ? readPermissionsFile(getSourcePermissionsPath(workspace.rootPath, slug))
        : null;
    }),
    [IPC_CHANNELS.WORKSPACE_GET_PERMISSIONS]: taking([text], (_, workspaceId) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace && readPermissionsFile(getWorkspacePermissionsPath(workspace.rootPath));
    }),
    [IPC_CHANNELS.DEFAULT_PERMISSIONS_GET]: () => {
      const path = getDefaultPermissionsPath();
      try {
        return { config: readPermissionsFile(path), path };
      } catch (error) {
        // Also returns the path of the damaged file, so that the user can open and repair it.
        return { config: null, path, error: reasonOf(error) };
      }
    },
  } satisfies Partial<Handlers>;
}

/** Removes a source from the list of sources that new sessions use. Returns false if it was not in the list. */
function removeFromDefaults(rootPath: string, slug: string): boolean {
  const config = loadWorkspaceConfig(rootPath);
  if (!config?.defaults.enabledSourceSlugs?.includes(slug)) return false;
  const enabledSourceSlugs = config.defaults.enabledSourceSlugs.filter((other) => other !== slug);
  saveWorkspaceConfig(rootPath, { ...config, defaults: { ...config.defaults, enabledSourceSlugs } });
  return true;
}
