import { readdir, readFile, rm } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { getMimeType } from '@zorva-agent/shared/attachments';
import { atomicWriteFile, isRegularFile } from '@zorva-agent/shared/utils';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { measurePicture, shrinkPicture } from '../pictures.ts';
import { getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { ipcLog } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const READABLE = ['.svg', '.png', '.jpg', '.jpeg', '.webp', '.ico', '.gif'];
const WRITABLE = READABLE.filter((extension) => extension !== '.ico');

/** In pixels. Larger icons are made smaller, because pages receive them as text. */
const MAX_EDGE = 256;

export function workspaceImageHandlers({ windows }: Services) {
  return {
    [IPC_CHANNELS.WORKSPACE_READ_IMAGE]: taking([text, text], async (_, workspaceId, relativePath) => {
      const file = findImage(workspaceId, relativePath, READABLE);
      if (!isRegularFile(file)) return null;
      return isSvg(file)
        ? readFile(file, 'utf8')
        : `data:${getMimeType(file)};base64,${await readFile(file, 'base64')}`;
    }),
    [IPC_CHANNELS.WORKSPACE_WRITE_IMAGE]: taking(
      [text, text, text, text],
      async (_, workspaceId, relativePath, base64, mimeType) => {
        const file = findImage(workspaceId, relativePath, WRITABLE);
        const bytes = Buffer.from(base64, 'base64');
        await atomicWriteFile(file, isSvg(file) || mimeType === 'image/svg+xml' ? bytes : await toIconSize(bytes));
        if (basename(file).startsWith('icon.')) await removeOtherIcons(file);
        windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
      },
    ),
  } satisfies Partial<Handlers>;
}

/**
 * Returns the path of an image in the workspace. Refuses a path that contains "..", so that the image cannot be outside
 * the workspace's folder.
 */
function findImage(workspaceId: string, relativePath: string, extensions: string[]): string {
  const { rootPath } = getWorkspaceOrThrow(workspaceId, 'Workspace not found');
  if (relativePath.includes('..')) throw new Error('Invalid path: directory traversal not allowed');
  const extension = extname(relativePath).toLowerCase();
  if (!extensions.includes(extension))
    throw new Error(`Invalid file type: ${extension}. Allowed: ${extensions.join(', ')}`);
  return join(rootPath, relativePath);
}

const isSvg = (file: string) => extname(file).toLowerCase() === '.svg';

async function toIconSize(bytes: Buffer): Promise<Buffer> {
  try {
    // Decodes even a small image, because this shows whether it is damaged.
    const shrunk = await shrinkPicture(bytes, MAX_EDGE);
    const { width, height } = await measurePicture(bytes);
    return Math.max(width, height) > MAX_EDGE ? shrunk : bytes;
  } catch (cause) {
    ipcLog.error('The image cannot be read:', cause);
    throw new Error('画像を読み取れません。別の画像を選んでください。', { cause });
  }
}

/**
 * Removes the folder's other icons, because the application shows the first icon that it finds. Keeps files that are no
 * pictures, such as the "icon.tsx" of a project.
 */
async function removeOtherIcons(icon: string): Promise<void> {
  const folder = dirname(icon);
  // Compares the names in lower case, because "Icon.png" and "icon.png" are the same file on some disks.
  const others = READABLE.map((extension) => `icon${extension}`).filter(
    (name) => name !== basename(icon).toLowerCase(),
  );
  const found = (await readdir(folder)).filter((name) => others.includes(name.toLowerCase()));
  await Promise.allSettled(found.map((name) => rm(join(folder, name))));
}
