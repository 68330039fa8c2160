/*
 * Answers a page's requests to read, open, choose, search and attach files, and to open URLs. A
 * handler that reads or opens a given path first passes it to `validateFilePath` and then uses
 * only the path that comes back. Most of them share `withPath`, which turns a failure into an
 * error that begins with the handler's own label. Reading an attachment gives null instead, so a
 * conversation can go on without it. Files picked in the dialog are remembered, which widens what
 * later requests may read.
 */
import { readFile, realpath, stat } from 'node:fs/promises';
import { extname, resolve } from 'node:path';
import { decodeText } from '@zorva-agent/core/utils';
import { getMimeType, readFileAttachment } from '@zorva-agent/shared/attachments';
import { paths } from '@zorva-agent/shared/utils';
import { openUrl } from '@zorva-agent/shell';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { makePreview } from '../attachments/images.ts';
import { storeAttachment } from '../attachments/store-attachment.ts';
import { rememberFiles } from '../chosen-folders.ts';
import { handleDeepLink, isDeepLink } from '../deep-link.ts';
import { searchFiles } from '../search/file-search.ts';
import { getWorkspaceOrThrow, taking, text } from './arguments.ts';
import { openFile, showInFolder } from './opening.ts';
import { validateFilePath } from './path-guard.ts';
import { failingAs, ipcLog, orElse } from './replies.ts';
import { fileAttachment } from './session-schemas.ts';
import type { Handlers, Services } from './types.ts';

const OPENED_SCHEMES = ['http', 'https', 'mailto', 'ridodadoz'];

/** The files that a page can show. Only these get their real type in a data URL, such as `image/png`. */
const SHOWN_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.gif', '.webp', '.svg', '.bmp', '.ico', '.pdf'];

/**
 * The size of the largest file that a page can read. An agent's answer may name a huge file as an image, and the page
 * would have to receive all of it at once.
 */
const MAX_READ_BYTES = 100 * 1024 ** 2;

export function fileHandlers({ shell, windows }: Services) {
  return {
    [IPC_CHANNELS.READ_FILE]: withPath('Failed to read file', async (path) => decodeText(await readWhole(path))),
    [IPC_CHANNELS.READ_FILE_BINARY]: withPath('Failed to read file as binary', readWhole),
    [IPC_CHANNELS.READ_FILE_DATA_URL]: withPath(
      'Failed to read file as data URL',
      async (path) => `data:${getShownType(path)};base64,${(await readWhole(path)).toString('base64')}`,
    ),
    [IPC_CHANNELS.OPEN_FILE]: withPath('Failed to open file', openFile, toAbsolute),
    [IPC_CHANNELS.SHOW_IN_FOLDER]: withPath('Failed to show in folder', showInFolder, toAbsolute),
    [IPC_CHANNELS.OPEN_URL]: taking([text], (page, url) =>
      failingAs('Failed to open URL', async () => {
        const { protocol } = new URL(url);
        // A deep link is handled inside the application, so this test comes before the list of
        // schemes and such a link does not reach `openUrl`.
        if (isDeepLink(url)) {
          ipcLog.info('Deep link result:', handleDeepLink(url, windows, page.id));
        } else if (OPENED_SCHEMES.includes(protocol.slice(0, -1))) {
          await openUrl(url, [protocol]);
        } else {
          throw new Error(`Only ${OPENED_SCHEMES.join(', ')} URLs are allowed`);
        }
      }),
    ),

    [IPC_CHANNELS.OPEN_FILE_DIALOG]: async (page) => {
      const files = await shell.chooseFiles(windows.getWindow(page.id), { many: true });
      // `validateFilePath` looks up a chosen file by its path after following links, so the real
      // path must be remembered here. If it cannot be found, the path from the dialog is kept. The
      // page still receives the paths as the user chose them.
      rememberFiles(await Promise.all(files.map((file) => realpath(file).catch(() => file))));
      return files;
    },
    [IPC_CHANNELS.FS_SEARCH]: taking([text, text], (_, base, query) => searchFiles(base, query)),

    [IPC_CHANNELS.READ_FILE_ATTACHMENT]: taking([text], (_, path) =>
      orElse(null, 'readFileAttachment error', async () => {
        const attachment = readFileAttachment(await validateFilePath(path));
        // Also returns early when there is no attachment, because the type of null then compares
        // as undefined.
        if (attachment?.type !== 'image' || !attachment.base64) return attachment;
        return { ...attachment, thumbnailBase64: await previewOf(attachment.base64) };
      }),
    ),
    [IPC_CHANNELS.GENERATE_THUMBNAIL]: taking([text], async (_, base64) => (await previewOf(base64)) ?? null),
    [IPC_CHANNELS.STORE_ATTACHMENT]: taking([text, fileAttachment], (page, sessionId, attachment) =>
      failingAs('Failed to store attachment', () => {
        // The workspace comes from the window and not from the request, so a page can store
        // attachments only in the workspace that its window shows.
        const workspaceId = windows.getWorkspaceForWindow(page.id);
        if (!workspaceId) throw new Error('Cannot determine workspace for attachment storage');
        return storeAttachment(getWorkspaceOrThrow(workspaceId).rootPath, sessionId, attachment);
      }),
    ),
  } satisfies Partial<Handlers>;
}

/** Creates a handler that receives a path. It runs only if `validateFilePath` allows the path. */
function withPath<Value>(failure: string, use: (path: string) => Promise<Value>, prepare = (path: string) => path) {
  // `prepare` runs before the check, so the path that is checked is the one that is used. The
  // check rejects relative paths, which is why the handlers that accept them pass `toAbsolute`.
  return taking([text], (_, path) => failingAs(failure, async () => use(await validateFilePath(prepare(path)))));
}

function toAbsolute(path: string): string {
  // The tilde must be expanded first. `resolve` would treat `~/a.txt` as a folder named `~` inside
  // the working directory.
  return resolve(paths.expandTilde(path));
}

async function readWhole(path: string): Promise<Buffer> {
  // `stat` looks at the file without opening it, so both checks are done before any content is
  // read.
  const found = await stat(path);
  // A named pipe has no end, so reading it could block one of the few threads for file operations forever.
  if (found.isFIFO()) throw new Error('ファイルではありません。');
  // The limit is 104,857,600 bytes, and a file of exactly that size is still read.
  if (found.size > MAX_READ_BYTES) throw new Error('ファイルが大きすぎるため、プレビューできません。');
  return readFile(path);
}

/**
 * Compares in lower case, so `Photo.PNG` counts as `.png` and gets its image type, while
 * `page.html` becomes `application/octet-stream`.
 */
function getShownType(path: string): string {
  const extension = extname(path).toLowerCase();
  if (extension === '.avif') return 'image/avif';
  return SHOWN_EXTENSIONS.includes(extension) ? getMimeType(path) : 'application/octet-stream';
}

/**
 * Gives undefined when `makePreview` returns nothing. `Buffer.from` skips characters that are not
 * base64 instead of throwing, so malformed input shows up only in `makePreview`.
 */
async function previewOf(base64: string): Promise<string | undefined> {
  return (await makePreview(Buffer.from(base64, 'base64')))?.toString('base64');
}
