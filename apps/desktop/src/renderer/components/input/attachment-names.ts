import type { FileAttachment } from '../../../shared/types.ts';

/** Names that browsers give to images from the clipboard. */
const NO_NAMES = ['', 'image.png', 'image.jpg', 'blob'];

export function getNextPastedNumber(kind: 'image' | 'text', names: readonly string[]): number {
  const pattern = new RegExp(`^pasted-${kind}-(\\d+)\\.`);
  return Math.max(0, ...names.map((name) => Number(pattern.exec(name)?.[1] ?? 0))) + 1;
}

export function namePastedFiles(files: readonly Pick<File, 'name' | 'type'>[], taken: readonly string[]): string[] {
  let number = getNextPastedNumber('image', taken);
  return files.map(({ name, type }) =>
    NO_NAMES.includes(name) ? `pasted-image-${number++}.${type.split('/')[1] || 'png'}` : name,
  );
}

export function attachmentTypeOf(mimeType: string, name: string): FileAttachment['type'] {
  if (mimeType.startsWith('image/')) return 'image';
  if (mimeType === 'application/pdf') return 'pdf';
  // Checks only the start of the type, because "application/vnd.oasis.opendocument.text" is not text but an archive.
  if (mimeType.startsWith('text/') || /\.(txt|md|json|js|tsx?|py|css|html)$/i.test(name)) return 'text';
  return mimeType.includes('officedocument') || /\.(doc|xls|ppt)x?$/i.test(name) ? 'office' : 'unknown';
}
