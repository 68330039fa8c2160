import type { EntityColor } from '@zorva-agent/core';
import { isValidSystemColor } from './formats.ts';

const defaultStatusColors = new Map<string, EntityColor>([
  ['in-progress', 'success'],
  ['needs-review', 'info'],
  ['done', 'accent'],
]);

/** For a status that has no colour of its own. */
export function getDefaultStatusColor(statusId: string): EntityColor {
  return defaultStatusColors.get(statusId) ?? 'foreground/50';
}

/** The colour as CSS. One that a file has wrong is drawn in the text's colour. */
export function resolveEntityColor(color: EntityColor, isDark: boolean): string {
  if (typeof color !== 'string') return isDark ? (color.dark ?? lighten(color.light)) : color.light;
  if (!isValidSystemColor(color)) return 'var(--foreground)';
  const [name, opacity] = color.split('/');
  return opacity === undefined
    ? `var(--${name})`
    : `color-mix(in oklch, var(--${name}) ${Number(opacity)}%, transparent)`;
}

/** 30 % nearer to white. Only hexadecimal colours with two digits a channel change. */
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
