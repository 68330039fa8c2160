import type { EntityColor } from '@zorva-agent/core';
import * as z from 'zod';
import { ifGiven } from '../validation/index.ts';
import { isValidCSSColor, isValidSystemColor } from './formats.ts';

// This module is separate from the other colour functions, so that pages can import those without loading the schema
// library.

/** A valid colour in a file that people and agents edit. */
export const EntityColorSchema = z.custom<EntityColor>().superRefine((color, context) => {
  for (const message of findFaults(color)) context.addIssue({ code: 'custom', message });
});

/**
 * Accepts every colour that can be displayed. Accepts unknown colour names too; these are shown in the colour of normal
 * text.
 */
export const writtenColor = z.custom<EntityColor>(
  (color) =>
    typeof color === 'string' || z.object({ light: z.string(), dark: ifGiven(z.string()) }).safeParse(color).success,
);

function findFaults(color: unknown): string[] {
  if (typeof color === 'string') return isValidSystemColor(color) ? [] : [unknownSystemColor(color)];
  if (typeof color !== 'object' || color === null || Array.isArray(color)) return [noColor(color)];
  const { light, dark }: { light?: unknown; dark?: unknown } = color;
  if (typeof light !== 'string') return [MISSING_LIGHT];
  return [
    ...(isValidCSSColor(light) ? [] : [wrongLight(light)]),
    ...(dark === undefined || (typeof dark === 'string' && isValidCSSColor(dark)) ? [] : [wrongDark(dark)]),
  ];
}

const unknownSystemColor = (color: string) =>
  `Invalid color "${color}". System colors: accent, info, success, destructive, foreground (with optional /opacity 0-100). Examples: "accent", "foreground/50". For custom hex colors use an object: { "light": "#RRGGBB" }. See statuses.md for full color format reference.`;

const noColor = (color: unknown) =>
  `Invalid color value (got ${typeof color}). Must be a system color string ("accent", "foreground/50") or a custom color object ({ "light": "#hex", "dark?": "#hex" }). See statuses.md for full color format reference.`;

const MISSING_LIGHT =
  'Custom color object requires a "light" field with a valid CSS color. Example: { "light": "#EF4444", "dark": "#F87171" }. Supported formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(...), rgb(...), hsl(...).';

const wrongLight = (light: string) =>
  `Invalid "light" color "${light}". Supported CSS formats: #RGB, #RRGGBB, #RRGGBBAA, oklch(L C H), rgb(r, g, b), hsl(h, s%, l%). Example: "#EF4444" or "oklch(0.7 0.15 20)".`;

const wrongDark = (dark: unknown) =>
  `Invalid "dark" color "${String(dark)}". Must be a valid CSS color (same formats as "light"). Omit "dark" entirely to auto-derive from light (+30% brightness).`;
