import { existsSync } from 'node:fs';
import { basename, isAbsolute, join } from 'node:path';
import { normalizePathForComparison } from '@zorva-agent/core/utils';
import { followMovedWorkspace } from '@zorva-agent/shared/auth';
import {
  addWorkspace,
  ensureUsableConfig,
  getWorkspaces,
  hasWorkspaceFiles,
  removeWorkspace,
  setActiveWorkspace,
} from '@zorva-agent/shared/config';
import { expandPath, isEntryName, paths, readJsonFileSync } from '@zorva-agent/shared/utils';
import {
  getDefaultWorkspacesDir,
  getWorkspacePath,
  isValidWorkspace,
  renameWorkspaceFolder,
} from '@zorva-agent/shared/workspaces';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { findIncompleteFiles } from '../incomplete-files.ts';
import { getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { ipcLog } from './replies.ts';
import type { Handlers, Services } from './types.ts';

/**
 * The fields that show that a config.json belongs to a workspace. A config.json of another program is unlikely to have
 * all of them.
 */
const workspaceFile = z.object({ id: text, name: text, slug: text, createdAt: z.number() });

export function workspaceHandlers({ windows, sessions }: Services) {
  return {
    [IPC_CHANNELS.GET_WORKSPACES]: () => getWorkspaces(),
    [IPC_CHANNELS.CREATE_WORKSPACE]: taking([text, text.optional()], async (_, folder, name) => {
      if (!isAbsolute(paths.expandTilde(folder))) throw new Error('Only absolute folder paths are allowed');
      const rootPath = expandPath(folder);
      const isListed = isListedWorkspace(rootPath);
      if (!isListed && hasForeignConfig(rootPath)) {
        const file = join(rootPath, 'config.json');
        throw new Error(
          `${file} は別のプログラムのファイルなので、このフォルダはワークスペースにできません。` +
            '「新規作成」でワークスペースを作り、メッセージ欄の「Work in Folder」でこのフォルダを選ぶと、ここで作業できます。',
        );
      }
      const isNew = !isValidWorkspace(rootPath);
      const workspace = addWorkspace({ name: name || basename(rootPath), rootPath });
      if (!isListed) await followMovedWorkspace(rootPath);
      if (name && !isNew) renameWorkspaceFolder(rootPath, name);
      setActiveWorkspace(workspace.id);
      ipcLog.info(`${isNew ? 'Created' : 'Added'} the workspace at ${rootPath}`);
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
      return getWorkspaceOrThrow(workspace.id);
    }),
    [IPC_CHANNELS.CHECK_WORKSPACE_SLUG]: taking([text, text.refine(isAbsolute).optional()], (_, slug, parent) => {
      if (!isEntryName(slug)) return { exists: false, path: parent ?? getDefaultWorkspacesDir() };
      const path = parent ? join(parent, slug) : getWorkspacePath(slug);
      return { exists: existsSync(path), path };
    }),
    [IPC_CHANNELS.GET_INCOMPLETE_FILES]: taking([text], (_, id) => findIncompleteFiles(getWorkspaceOrThrow(id))),
    // A folder whose config.json belongs to another program cannot become a workspace, so its files do no harm.
    [IPC_CHANNELS.HAS_WORKSPACE_FILES]: taking(
      [text.refine(isAbsolute)],
      (_, folder) => !hasForeignConfig(folder) && hasWorkspaceFiles(folder),
    ),
    [IPC_CHANNELS.REMOVE_MISSING_WORKSPACE]: taking([text], async (_, workspaceId) => {
      const { id, rootPath, isMissing } = getWorkspaceOrThrow(workspaceId);
      if (!isMissing) throw new Error(`フォルダ ${rootPath} がまた見つかりました。`);
      try {
        await removeWorkspace(id);
        await sessions.forgetWorkspace(id);
        ipcLog.info(`Removed the missing workspace at ${rootPath}`);
      } finally {
        ensureUsableConfig(); // creates a workspace if this was the last one
        windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
      }
    }),
  } satisfies Partial<Handlers>;
}

function isListedWorkspace(rootPath: string): boolean {
  const path = normalizePathForComparison(rootPath);
  return getWorkspaces().some((workspace) => normalizePathForComparison(workspace.rootPath) === path);
}

function hasForeignConfig(rootPath: string): boolean {
  if (!isValidWorkspace(rootPath)) return false;
  try {
    return !workspaceFile.safeParse(readJsonFileSync(join(rootPath, 'config.json'))).success;
  } catch {
    return true; // the file belongs to another program, because a workspace's file is always valid JSON
  }
}
