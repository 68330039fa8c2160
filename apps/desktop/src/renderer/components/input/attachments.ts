import { decodeText } from '@zorva-agent/core/utils';
import { MAX_FILE_SIZE } from '@zorva-agent/shared/attachments/file-limit';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import { toast } from 'sonner';
import { addAttachment, draftAtomFamily } from '@/atoms/drafts.ts';
import { store } from '@/atoms/store.ts';
import { reportFailure } from '@/lib/failure.ts';
import type { FileAttachment } from '../../../shared/types.ts';
import { attachmentTypeOf, namePastedFiles, getNextPastedNumber } from './attachment-names.ts';
import { getFolderName } from './folders.ts';

// Files are added to the draft for which they were chosen, even if the user has opened another session since then.

const LIMIT = `${MAX_FILE_SIZE / 2 ** 20} MB`;

export const filesBeingReadAtomFamily = atomFamily((_draftId: string) => atom(0));

/** A file to be added to a draft. If it cannot be read, `read` returns the reason. */
interface Incoming {
  name: string;
  read(): Promise<FileAttachment | string>;
}

/**
 * Adds pasted or dropped files. The page reads their content, because the main process could only read files with a
 * path.
 */
export function addFiles(draftId: string, files: readonly File[], { arePasted = false } = {}): Promise<void> {
  const names = arePasted ? namePastedFiles(files, namesIn(draftId)) : [];
  return add(
    draftId,
    files.map((file, index) => {
      const name = names[index] ?? file.name;
      return { name, read: () => readFileAsAttachment(file, name) };
    }),
  );
}

/** Lets the user choose files in the system's dialog. `onClosed` runs before the files are read. */
export async function pickFiles(draftId: string, onClosed: () => void): Promise<void> {
  const refusal = `${LIMIT} を超えているか、読み取れないファイルです。`;
  try {
    const paths = await window.appBridge.openFileDialog();
    onClosed();
    const read = async (path: string) => (await window.appBridge.readFileAttachment(path)) ?? refusal;
    await add(
      draftId,
      paths.map((path) => ({ name: getFolderName(path), read: () => read(path) })),
    );
  } catch (error) {
    reportFailure('ファイルを選択できませんでした', error);
  }
}

export function addLongText(draftId: string, text: string): void {
  const name = `pasted-text-${getNextPastedNumber('text', namesIn(draftId))}.txt`;
  const size = new Blob([text]).size;
  if (size > MAX_FILE_SIZE) refuse(name, `${LIMIT} を超えています。`);
  else addAttachment(draftId, { type: 'text', path: name, name, mimeType: 'text/plain', text, size });
}

async function add(draftId: string, files: readonly Incoming[]): Promise<void> {
  const beingRead = filesBeingReadAtomFamily(draftId);
  store.set(beingRead, (count) => count + files.length);
  for (const { name, read } of files) {
    const result = await read().catch((error: unknown) => {
      console.error(`[FreeFormInput] Failed to read ${name}:`, error);
      return '読み取れませんでした。フォルダは添付できません。';
    });
    if (typeof result === 'string') refuse(name, result);
    else if (result.size === 0) refuse(name, '空のファイルです。');
    else addAttachment(draftId, result);
    store.set(beingRead, (count) => count - 1);
  }
}

async function readFileAsAttachment(file: File, name: string): Promise<FileAttachment | string> {
  if (file.size > MAX_FILE_SIZE) return `${LIMIT} を超えています。`;
  const type = attachmentTypeOf(file.type, name);
  const mimeType = file.type || 'application/octet-stream';
  const base64 = await readBase64(file);
  const attachment = { type, path: name, name, mimeType, base64, size: file.size };
  if (type === 'text') return { ...attachment, text: decodeText(new Uint8Array(await file.arrayBuffer())) };
  // If there is no preview, the tile shows an icon.
  const thumbnail = await window.appBridge.generateThumbnail(base64, mimeType).catch(() => null);
  return { ...attachment, thumbnailBase64: thumbnail ?? undefined };
}

export function readBase64(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.addEventListener('load', () => resolve(String(reader.result).replace(/^[^,]*,?/, '')));
    reader.addEventListener('error', () => reject(reader.error));
    reader.readAsDataURL(file);
  });
}

function refuse(name: string, reason: string): void {
  toast.error(`${name} を添付できません`, { description: reason });
}

function namesIn(draftId: string): string[] {
  return store.get(draftAtomFamily(draftId)).attachments.map(({ name }) => name);
}
