import type { EntityColor } from '@zorva-agent/core';
import { isValidSystemColor } from './formats.ts';

const defaultStatusColors = new Map<string, EntityColor>([
  ['in-progress', 'success'],
  ['needs-review', 'info'],
  ['done', 'accent'],
]);

/** Returns the colour of a status that has none of its own. */
export function getDefaultStatusColor(statusId: string): EntityColor {
  return defaultStatusColors.get(statusId) ?? 'foreground/50';
}

/** Returns the colour as CSS. An invalid colour gives the colour of normal text. */
export function resolveEntityColor(color: EntityColor, isDark: boolean): string {
  if (typeof color !== 'string') return isDark ? (color.dark ?? lighten(color.light)) : color.light;
  if (!isValidSystemColor(color)) return 'var(--foreground)';
  const [name, opacity] = color.split('/');
  return opacity === undefined
    ? `var(--${name})`
    : `color-mix(in oklch, var(--${name}) ${Number(opacity)}%, transparent)`;
}

/** Makes the colour 30% lighter. Only changes hexadecimal colours with two digits per channel. */
function lighten(color: string): string {
  const [, red, green, blue, alpha = ''] = /^#(..)(..)(..)(..)?$/.exec(color) ?? [];
  if (!red || !green || !blue) return color;
  const channels = [red, green, blue].map((digits) => {
    const value = parseInt(digits, 16);
    return Math.round(value + (255 - value) * 0.3)
      .toString(16)
      .padStart(2, '0');
  });
  return `#${channels.join('')}${alpha}`;
}
