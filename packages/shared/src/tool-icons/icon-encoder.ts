import { readFileSync, statSync } from 'node:fs';
import { extname } from 'node:path';
import { getMimeType } from '../attachments/index.ts';
import { ICON_EXTENSIONS, isEmoji } from '../icons/index.ts';

/** Every tool call keeps a copy of its icon. */
const MAX_ICON_BYTES = 50 * 1024;

/** An icon's file as a text that can be shown without it. Nothing for what is no icon, or too large. */
export function encodeIconToDataUrl(icon: string | undefined): string | undefined {
  if (icon?.startsWith('data:')) return icon;
  if (!icon || !ICON_EXTENSIONS.includes(extname(icon).toLowerCase())) return undefined;
  try {
    if (statSync(icon).size > MAX_ICON_BYTES) return undefined;
    return `data:${getMimeType(icon)};base64,${readFileSync(icon, 'base64')}`;
  } catch {
    // It is not there, or cannot be read: the call is shown without it.
    return undefined;
  }
}

export function getEmojiIcon(value: string | undefined): string | undefined {
  return value && isEmoji(value) ? value : undefined;
}
