import type { ShikiThemeConfig, ThemeColors, ThemeOverrides } from '@zorva-agent/core';

// Converts a theme into the CSS variables of a page. The pages import this module, so it must not use Node functions.

const COLOR_KEYS = ['background', 'foreground', 'accent', 'info', 'success', 'destructive'] as const;
const SURFACE_KEYS = ['paper', 'navigator', 'input', 'popover', 'popoverSolid'] as const;
export const ALL_COLOR_KEYS = [...COLOR_KEYS, ...SURFACE_KEYS] as const;

export const DEFAULT_SHIKI_THEME = { light: 'github-light', dark: 'github-dark' };

/** The background colour for places that cannot use a CSS variable. */
export const BACKGROUND_HEX = { light: '#faf9fb', dark: '#302f33' };

/** A complete theme with the default colours. A page without a theme uses the colours of its stylesheet instead. */
export const DEFAULT_THEME: ThemeOverrides = {
  background: 'oklch(0.98 0.003 265)',
  foreground: 'oklch(0.185 0.01 270)',
  accent: 'oklch(0.58 0.22 293)',
  info: 'oklch(0.75 0.16 70)',
  success: 'oklch(0.55 0.17 145)',
  destructive: 'oklch(0.58 0.24 28)',
  dark: {
    background: 'oklch(0.145 0.015 270)',
    foreground: 'oklch(0.95 0.01 270)',
    accent: 'oklch(0.65 0.22 293)',
    info: 'oklch(0.78 0.14 70)',
    success: 'oklch(0.60 0.17 145)',
    destructive: 'oklch(0.65 0.22 28)',
  },
};

/**
 * Returns `base` with the colours, mode and image of `override`. The other fields, such as the name, stay those of
 * `base`.
 */
export function mergeThemes(base?: ThemeOverrides, override?: ThemeOverrides): ThemeOverrides {
  if (!base || !override) return base ?? override ?? {};
  const merged = { ...base, ...pickColors(override) };
  if (override.mode !== undefined) merged.mode = override.mode;
  if (override.backgroundImage !== undefined) merged.backgroundImage = override.backgroundImage;
  if (override.dark) merged.dark = { ...base.dark, ...pickColors(override.dark) };
  return merged;
}

export function resolveTheme(theme?: ThemeOverrides): ThemeOverrides {
  return mergeThemes(undefined, theme);
}

/** Converts a hex colour of three or six digits to "r, g, b". Returns null for any other notation. */
export function hexToRgbValues(hex: string, darkenFactor = 1): string | null {
  const digits = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(hex)?.[1];
  if (!digits) return null;
  const pairs = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  return [0, 2, 4].map((at) => Math.round(Number.parseInt(pairs.slice(at, at + 2), 16) * darkenFactor)).join(', ');
}

/**
 * Returns CSS declarations without a selector. The pages pass `isColor` to filter the values, because a theme file may
 * contain any text.
 */
export function themeToCSS(theme: ThemeOverrides, isDark = false, isColor?: (value: string) => boolean): string {
  const colors = { ...pickColors(theme, isColor), ...(isDark && theme.dark && pickColors(theme.dark, isColor)) };
  const surface = colors.background ?? 'var(--background)';
  const variables = {
    background: colors.background,
    foreground: colors.foreground,
    'foreground-rgb': hexToRgbValues(colors.foreground ?? ''),
    accent: colors.accent,
    'accent-rgb': hexToRgbValues(colors.accent ?? '', 0.7),
    info: colors.info,
    success: colors.success,
    destructive: colors.destructive,
    paper: colors.paper ?? surface,
    navigator: colors.navigator ?? surface,
    input: colors.input ?? surface,
    popover: colors.popover ?? surface,
    'popover-solid': colors.popoverSolid ?? colors.popover ?? surface,
    'theme-mode': theme.mode === 'scenic' ? 'scenic' : 'solid',
  };
  return Object.entries(variables)
    .flatMap(([name, value]) => (value ? `--${name}: ${value};` : []))
    .join('\n  ');
}

export function getShikiTheme(config: ShikiThemeConfig | undefined, isDark: boolean): string {
  const appearance = isDark ? 'dark' : 'light';
  return config?.[appearance] || DEFAULT_SHIKI_THEME[appearance];
}

export function getBackgroundColor(isDark: boolean): string {
  return isDark ? BACKGROUND_HEX.dark : BACKGROUND_HEX.light;
}

function pickColors(source: ThemeColors, isColor: (value: string) => boolean = () => true): ThemeColors {
  const colors: ThemeColors = {};
  for (const key of ALL_COLOR_KEYS) {
    const value = source[key];
    if (value !== undefined && isColor(value)) colors[key] = value;
  }
  return colors;
}
