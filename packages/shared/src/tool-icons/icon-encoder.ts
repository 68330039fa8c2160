import { readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { getMimeType } from '../attachments/index.ts';
import { ICON_EXTENSIONS, isEmoji } from '../icons/index.ts';

/** Small, because every stored tool call contains a copy of its icon. */
const MAX_ICON_BYTES = 50 * 1024;

/** Returns an icon file as a data URL. Returns undefined if the file is not an icon or too large. */
export function encodeIconToDataUrl(icon: string | undefined): string | undefined {
  if (icon?.startsWith('data:')) return icon;
  if (!icon || !ICON_EXTENSIONS.includes(extname(icon).toLowerCase())) return undefined;
  try {
    if (statSync(icon).size > MAX_ICON_BYTES) return undefined;
    return `data:${getMimeType(icon)};base64,${readFileSync(icon, 'base64')}`;
  } catch {
    // The file is missing or unreadable, so the call is shown without an icon.
    return undefined;
  }
}

export function getEmojiIcon(value: string | undefined): string | undefined {
  return value && isEmoji(value) ? value : undefined;
}
