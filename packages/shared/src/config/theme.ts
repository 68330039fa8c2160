import type { ShikiThemeConfig, ThemeColors, ThemeOverrides } from '@zorva-agent/core';

// From a theme to the variables of a page. Nothing here needs Node.

const COLOR_KEYS = ['background', 'foreground', 'accent', 'info', 'success', 'destructive'] as const;
const SURFACE_KEYS = ['paper', 'navigator', 'input', 'popover', 'popoverSolid'] as const;
export const ALL_COLOR_KEYS = [...COLOR_KEYS, ...SURFACE_KEYS] as const;

export const DEFAULT_SHIKI_THEME = { light: 'github-light', dark: 'github-dark' };

/** For places that cannot use a style variable. */
export const BACKGROUND_HEX = { light: '#faf9fb', dark: '#302f33' };

/** The reference theme. What a page shows without any theme is its stylesheet's own palette. */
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

/** Takes the override's colours, mode and picture. All else, such as the name, stays the base's. */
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

/** "r, g, b" of a colour of three or six hex digits; null for any other notation. */
export function hexToRgbValues(hex: string, darkenFactor = 1): string | null {
  const digits = /^#?([\da-f]{3}|[\da-f]{6})$/i.exec(hex)?.[1];
  if (!digits) return null;
  const pairs = digits.length === 3 ? digits.replace(/./g, '$&$&') : digits;
  return [0, 2, 4].map((at) => Math.round(Number.parseInt(pairs.slice(at, at + 2), 16) * darkenFactor)).join(', ');
}

/** Declarations without a selector. A page passes `isColor`, since a theme's file may hold any text. */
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
