import { createLogger } from '../utils/debug.ts';
import { isEmoji, isIconUrl } from './emoji.ts';

export * from './emoji.ts';

// Handles the icon values of configuration files. A value is an emoji, or the web address of an image.

type ResolvedIcon = { type: 'emoji' | 'url' | 'file'; value: string } | { type: 'none' };

/** Whether the text is markup or a path. */
export function isInvalidIconValue(text: string): boolean {
  return /^[<./]/.test(text);
}

/** Returns the icon in the form to store, or undefined if it is invalid. */
export function validateIconValue(icon: unknown, logScope = 'icons'): string | undefined {
  const text = typeof icon === 'string' ? icon.trim() : '';
  if (!text) return undefined;
  const log = createLogger(logScope);
  if (isInvalidIconValue(text)) {
    log.debug('Invalid icon value (inline SVG or relative path not supported):', text.slice(0, 50));
    return undefined;
  }
  if (isEmoji(text) || isIconUrl(text)) return text;
  log.debug('Unknown icon format, must be emoji or URL:', text);
  return undefined;
}

/** Returns the icon to show for an item that may have both an icon value and an icon file. */
export function resolveIcon(icon: string | undefined, localPath: string | undefined): ResolvedIcon {
  if (icon && isEmoji(icon)) return { type: 'emoji', value: icon };
  if (icon && isIconUrl(icon)) return { type: 'url', value: icon };
  return localPath ? { type: 'file', value: localPath } : { type: 'none' };
}
