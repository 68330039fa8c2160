import { readFileSync } from 'node:fs';
import type { ThemeFile } from '@zorva-agent/core';
import * as z from 'zod';
import { optional, validateJson, type ValidationResult } from '../validation/index.ts';

const MAIN_COLORS = ['background', 'foreground', 'accent', 'info', 'success', 'destructive'] as const;

function themeFields(field: <Value>(schema: z.ZodType<Value>) => z.ZodType<Value | undefined>) {
  const text = field(z.string());
  const color = field(z.string().min(1));
  const colors = {
    background: color,
    foreground: color,
    accent: color,
    info: color,
    success: color,
    destructive: color,
    paper: color,
    navigator: color,
    input: color,
    popover: color,
    popoverSolid: color,
  };
  return {
    name: text,
    description: text,
    author: text,
    license: text,
    source: text,
    supportedModes: field(z.array(z.enum(['light', 'dark']))),
    ...colors,
    mode: field(z.enum(['solid', 'scenic'])),
    backgroundImage: text,
    dark: field(z.object(colors)),
    shikiTheme: field(z.object({ light: text, dark: text })),
  };
}

/** The theme as the pages receive it. An invalid value counts as missing. */
export const themeFileSchema: z.ZodType<ThemeFile> = z.looseObject(themeFields(optional));

const PresetThemeSchema = z
  .object({
    ...themeFields((schema) => schema.optional()),
    name: z.string().min(1, 'Theme name is required'),
    dark: z.looseObject({}).optional(),
  })
  .refine(
    (theme) => MAIN_COLORS.some((color) => theme[color] !== undefined),
    'Theme must have at least one color property (background, foreground, accent, info, success, or destructive)',
  );

export function validateThemeContent(text: string, file = 'theme.json'): ValidationResult {
  return validateJson(text, file, PresetThemeSchema);
}

export function isValidThemeFile(path: string): boolean {
  try {
    return validateThemeContent(readFileSync(path, 'utf8')).valid;
  } catch {
    return false;
  }
}
