/*
 * Answers requests from pages about themes, tool icons and logos, as a table of handlers keyed by
 * channel. Handlers with arguments are wrapped in `taking`, which checks the arguments first; the
 * others run directly. A workspace's theme is stored under its root path, so a handler that gets a
 * workspace id looks up that path before it reads or writes. Storing a theme ends in a broadcast
 * to all windows, whereas the two broadcast handlers store nothing and just pass the message on.
 */
import { join } from 'node:path';
import { getWorkspaces, loadAppTheme, loadPresetTheme, loadPresetThemes } from '@zorva-agent/shared/config';
import { getLogoUrl } from '@zorva-agent/shared/icons';
import { encodeIconToDataUrl, getToolIconsDir, loadToolIconConfig } from '@zorva-agent/shared/tool-icons';
import { getWorkspaceColorTheme, loadWorkspaceConfig, setWorkspaceColorTheme } from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { ThemePreferences, ToolIconMapping } from '../../shared/records.ts';
import { type FieldsOf, taking, text } from './arguments.ts';
import type { Handlers, Services } from './types.ts';

const themePreferences = z.object({ mode: text, colorTheme: text, font: text } satisfies FieldsOf<ThemePreferences>);

export function appearanceHandlers({ windows }: Services) {
  return {
    [IPC_CHANNELS.THEME_GET_APP]: loadAppTheme,
    [IPC_CHANNELS.THEME_GET_PRESETS]: loadPresetThemes,
    [IPC_CHANNELS.THEME_LOAD_PRESET]: taking([text], (_, themeId) => loadPresetTheme(themeId)),

    [IPC_CHANNELS.THEME_GET_WORKSPACE_COLOR_THEME]: taking([text], (_, workspaceId) => {
      const rootPath = findRootPath(workspaceId);
      // An unknown workspace and a missing theme both end as null, so a page cannot tell them
      // apart by this answer.
      return (rootPath && getWorkspaceColorTheme(rootPath)) ?? null;
    }),
    [IPC_CHANNELS.THEME_SET_WORKSPACE_COLOR_THEME]: taking([text, text.nullable()], (_, workspaceId, themeId) => {
      const rootPath = findRootPath(workspaceId);
      if (!rootPath) return;
      // Comes before the write, so a config that cannot be loaded gives the page an error, with
      // nothing changed or broadcast.
      if (!loadWorkspaceConfig(rootPath)) throw new Error(`Failed to load workspace config: ${workspaceId}`);
      setWorkspaceColorTheme(rootPath, themeId ?? undefined);
      // Reads the theme back to learn whether it was stored, because the setter's result says
      // nothing here. A mismatch throws before the broadcast. Removing the theme with null skips
      // this check.
      if (themeId && getWorkspaceColorTheme(rootPath) !== themeId) {
        throw new Error(`ワークスペースのテーマのファイル名には、英数字と「_」「-」だけを使えます: ${themeId}.json`);
      }
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
    }),
    [IPC_CHANNELS.THEME_GET_ALL_WORKSPACE_THEMES]: () =>
      Object.fromEntries(getWorkspaces().map(({ id, rootPath }) => [id, getWorkspaceColorTheme(rootPath)])),

    // Informs only the other pages, because the page that has changed the theme already shows it.
    [IPC_CHANNELS.THEME_BROADCAST_PREFERENCES]: taking([themePreferences], (page, preferences) =>
      windows.sendToOthers(page.id, IPC_CHANNELS.THEME_PREFERENCES_CHANGED, preferences),
    ),
    [IPC_CHANNELS.THEME_BROADCAST_WORKSPACE_THEME]: taking([text, text.nullable()], (page, workspaceId, themeId) =>
      windows.sendToOthers(page.id, IPC_CHANNELS.THEME_WORKSPACE_THEME_CHANGED, { workspaceId, themeId }),
    ),

    [IPC_CHANNELS.TOOL_ICONS_GET_MAPPINGS]: loadToolIconMappings,
    [IPC_CHANNELS.TOOL_ICONS_GET_PATH]: () => join(getToolIconsDir(), 'tool-icons.json'),
    [IPC_CHANNELS.LOGO_GET_URL]: taking([text, text.optional()], (_, url, provider) => getLogoUrl(url, provider)),
  } satisfies Partial<Handlers>;
}

function findRootPath(workspaceId: string): string | undefined {
  return getWorkspaces().find(({ id }) => id === workspaceId)?.rootPath;
}

function loadToolIconMappings(): ToolIconMapping[] {
  const folder = getToolIconsDir();
  // A missing config gives an empty list. `flatMap` drops a tool whose icon cannot be encoded, so
  // one bad icon does not cost the others.
  return (loadToolIconConfig(folder)?.tools ?? []).flatMap(({ icon, ...tool }) => {
    const iconDataUrl = encodeIconToDataUrl(join(folder, icon));
    return iconDataUrl ? [{ ...tool, iconDataUrl }] : [];
  });
}
