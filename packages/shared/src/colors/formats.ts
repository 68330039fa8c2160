import type { SystemColor, SystemColorName } from '@zorva-agent/core';

export const SYSTEM_COLOR_NAMES: readonly SystemColorName[] = [
  'accent',
  'info',
  'success',
  'destructive',
  'foreground',
];

const systemColor = new RegExp(`^(?:${SYSTEM_COLOR_NAMES.join('|')})(?:/(\\d+))?$`);

const cssColors = [
  /^#(?:[\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/i,
  /^oklch\(\s*[\d.]+\s+[\d.]+\s+[\d.]+\s*(?:\/\s*[\d.]+%?\s*)?\)$/,
  /^rgba?\(\s*\d+\s*,\s*\d+\s*,\s*\d+\s*(?:,\s*[\d.]+\s*)?\)$/,
  /^hsla?\(\s*\d+\s*,\s*\d+%\s*,\s*\d+%\s*(?:,\s*[\d.]+\s*)?\)$/,
];

export function isValidSystemColor(value: string): value is SystemColor {
  const match = systemColor.exec(value);
  return match !== null && Number(match[1] ?? 0) <= 100;
}

export function isValidCSSColor(value: string): boolean {
  return cssColors.some((format) => format.test(value));
}
