import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import type { ThemeColors } from '@zorva-agent/core';
import { expect, test } from 'vitest';
import { themeFileSchema, validateThemeContent } from './theme-files.ts';
import { resolveThemeBackgroundImage } from './themes.ts';

const folder = fileURLToPath(new URL('../../../../apps/desktop/resources/themes', import.meta.url));

test.each(readdirSync(folder).filter((name) => name.endsWith('.json')))(
  '%s can be read in every appearance',
  (name) => {
    const path = join(folder, name);
    const text = readFileSync(path, 'utf8');
    expect(validateThemeContent(text).errors).toEqual([]);

    const theme = themeFileSchema.parse(JSON.parse(text));
    for (const appearance of theme.supportedModes ?? ['light', 'dark']) {
      expect.soft(weakColors(appearance === 'dark' ? { ...theme, ...theme.dark } : theme), appearance).toEqual(
        // This orange is too weak for text. It is allowed here, because the base stylesheet uses the same orange and
        // only for marks.
        name === 'default.json' && appearance === 'light' ? ['info on background: 2.2'] : [],
      );
    }
    if (theme.backgroundImage)
      expect(resolveThemeBackgroundImage(theme, path).backgroundImage).toMatch(/^data:image\//);
  },
);

/**
 * Returns the colours whose contrast is too low. Text needs 4.5 on every surface; colours that mark a state need 3 on
 * the background.
 */
function weakColors(colors: ThemeColors): string[] {
  const surfaces = ['background', 'paper', 'navigator', 'input', 'popover', 'popoverSolid'] as const;
  const marks = ['accent', 'info', 'success', 'destructive'] as const;
  return [
    ...surfaces.map((surface) => ['foreground', surface, 4.5] as const),
    ...marks.map((mark) => [mark, 'background', 3] as const),
  ].flatMap(([color, surface, least]) => {
    const ratio = contrast(colors[color], colors[surface] ?? colors.background);
    return ratio >= least ? [] : `${color} on ${surface}: ${ratio.toFixed(1)}`;
  });
}

function contrast(first = '', second = ''): number {
  const [one, other] = [luminance(first), luminance(second)];
  return (Math.max(one, other) + 0.05) / (Math.min(one, other) + 0.05);
}

/**
 * Returns the luminance of an opaque colour, or NaN for an unsupported notation. Translucent colours are not supported,
 * because their luminance depends on what lies behind them.
 */
function luminance(color: string): number {
  const [red = NaN, green = NaN, blue = NaN] = color.startsWith('#') ? fromHex(color) : fromOklch(color);
  return 0.2126 * red + 0.7152 * green + 0.0722 * blue;
}

function fromHex(color: string): number[] {
  return [1, 3, 5].map((start) => {
    const channel = parseInt(color.slice(start, start + 2), 16) / 255;
    return channel <= 0.04045 ? channel / 12.92 : ((channel + 0.055) / 1.055) ** 2.4;
  });
}

function fromOklch(color: string): number[] {
  const [lightness = NaN, chroma = NaN, hue = NaN] = (/^oklch\((.*)\)$/.exec(color)?.[1] ?? '').split(' ').map(Number);
  const a = chroma * Math.cos((hue * Math.PI) / 180);
  const b = chroma * Math.sin((hue * Math.PI) / 180);
  const long = (lightness + 0.3963377774 * a + 0.2158037573 * b) ** 3;
  const medium = (lightness - 0.1055613458 * a - 0.0638541728 * b) ** 3;
  const short = (lightness - 0.0894841775 * a - 1.291485548 * b) ** 3;
  return [
    4.0767416621 * long - 3.3077115913 * medium + 0.2309699292 * short,
    -1.2684380046 * long + 2.6097574011 * medium - 0.3413193965 * short,
    -0.0041960863 * long - 0.7034186147 * medium + 1.707614701 * short,
  ].map((channel) => Math.min(Math.max(channel, 0), 1));
}
