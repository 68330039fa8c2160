/*
 * Lists, deletes and opens skills for the pages. A request names a workspace and usually a skill's
 * slug, which `findFolder` turns into a folder on disk. Requests that list something answer with
 * an empty list when the workspace is unknown, while deleting and opening reject.
 */
import { join } from 'node:path';
import { getWorkspaceByNameOrId } from '@zorva-agent/shared/config';
import { deleteSkill, loadAllSkills } from '@zorva-agent/shared/skills';
import { isEntryName, isFolder } from '@zorva-agent/shared/utils';
import { getWorkspaceSkillsPath } from '@zorva-agent/shared/workspaces';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { SessionFile, SkillFile } from '../../shared/records.ts';
import { getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { scanDirectory } from './folder-tree.ts';
import { openFile, showInFolder } from './opening.ts';
import { ipcLog, orElse } from './replies.ts';
import type { Handlers } from './types.ts';

// Handles the requests for skills. The list contains the skills from all places. All other requests concern only the
// skills in the workspace's own folder.

export function skillHandlers() {
  return {
    [IPC_CHANNELS.SKILLS_GET]: taking([text, text.optional()], (_, workspaceId, workingDirectory) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      return workspace ? loadAllSkills(workspace.rootPath, workingDirectory) : [];
    }),
    [IPC_CHANNELS.SKILLS_GET_FILES]: taking([text, text], async (_, workspaceId, slug) => {
      const workspace = getWorkspaceByNameOrId(workspaceId);
      const folder = workspace && findFolder(workspace.rootPath, slug);
      // The entries lose their paths on the way out, so the page does not learn where the files
      // lie on disk.
      return folder ? (await scanDirectory(folder)).map(withoutPaths) : [];
    }),
    [IPC_CHANNELS.SKILLS_DELETE]: taking([text, text], (_, workspaceId, slug) => {
      const rootPath = getRootPath(workspaceId);
      // Looking for the folder first separates a skill that is not there from one that could not
      // be removed completely, and each case has its own message.
      if (!findFolder(rootPath, slug)) throw new Error(`このワークスペースにスキル「${slug}」は見つかりません。`);
      if (!deleteSkill(rootPath, slug)) throw new Error(`スキル「${slug}」のファイルの一部を削除できませんでした。`);
      ipcLog.info(`Deleted skill: ${slug}`);
    }),
    [IPC_CHANNELS.SKILLS_OPEN_EDITOR]: opening((folder) => openFile(join(folder, 'SKILL.md'))),
    [IPC_CHANNELS.SKILLS_OPEN_FINDER]: opening(showInFolder),
  } satisfies Partial<Handlers>;
}

/**
 * Builds the handler for both ways of opening, which differ only in what they do with the folder.
 * If the skill has no folder, nothing is opened and the request still succeeds.
 */
function opening(open: (folder: string) => Promise<void>) {
  return taking([text, text], async (_, workspaceId, slug) => {
    const folder = findFolder(getRootPath(workspaceId), slug);
    if (folder) await orElse(undefined, `Failed to open skill ${slug}`, () => open(folder));
  });
}

function getRootPath(workspaceId: string): string {
  return getWorkspaceOrThrow(workspaceId, 'Workspace not found').rootPath;
}

/**
 * Finds the folder of a skill in the workspace, or returns null if there is none. The slug comes
 * from a page, so it must be a single entry name before it is joined: `join` resolves `..`, and
 * `../other` would lead out of the skills folder.
 */
function findFolder(rootPath: string, slug: string): string | null {
  const folder = isEntryName(slug) && join(getWorkspaceSkillsPath(rootPath), slug);
  return folder && isFolder(folder) ? folder : null;
}

/**
 * Removes the path from an entry and, through recursion, from everything below it. For a folder
 * with one file, both the folder and the file come back without `path`. The originals are not
 * changed.
 */
function withoutPaths({ path: _, ...entry }: SessionFile): SkillFile {
  return entry.type === 'file' ? entry : { ...entry, children: entry.children.map(withoutPaths) };
}
