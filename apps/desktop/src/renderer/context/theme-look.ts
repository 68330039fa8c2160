import type { ShikiThemeConfig, ThemeFile, ThemeOverrides } from '@zorva-agent/core';
import { DEFAULT_SHIKI_THEME, getShikiTheme, mergeThemes, themeToCSS } from '@zorva-agent/shared/config/theme';

export type Appearance = 'light' | 'dark';

/** The appearance of a window. It is computed from the theme and from the choice between light and dark. */
export interface Look {
  /** The preset theme, combined with the user's changes. */
  resolvedTheme: ThemeOverrides;
  isDark: boolean;
  isScenic: boolean;
  /** Whether the theme is dark even in light mode. */
  forcesDark: boolean;
  supportsMode: boolean;
  shikiTheme: string;
  shikiConfig: ShikiThemeConfig;
}

const STYLE_ID = 'zorva-theme-overrides';

export function resolveLook(preset: ThemeFile | null, overrides: ThemeOverrides | null, mode: Appearance): Look {
  const resolvedTheme = mergeThemes(preset ?? undefined, overrides ?? undefined);
  const modes = preset?.supportedModes ?? [];
  const supports = (appearance: Appearance) => modes.length === 0 || modes.includes(appearance);
  const isScenic = resolvedTheme.mode === 'scenic' && !!resolvedTheme.backgroundImage;
  const forcesDark = isScenic || !supports('light');
  const isDark = forcesDark || mode === 'dark';
  const shikiConfig = preset?.shikiTheme ?? DEFAULT_SHIKI_THEME;
  const shikiTheme = getShikiTheme(shikiConfig, isDark && supports('dark'));
  return { resolvedTheme, isDark, isScenic, forcesDark, supportsMode: supports(mode), shikiTheme, shikiConfig };
}

/** Applies the appearance to the document. All changes of the document's theme go through this function. */
export function applyLook(look: Look, page: { themeId: string; font: string; isMismatch: boolean }): void {
  const root = document.documentElement;
  root.classList.toggle('dark', look.isDark);
  root.classList.toggle('light', !look.isDark);

  const attributes = {
    'data-font': page.font === 'inter' && 'inter',
    'data-theme': page.themeId !== 'default' && page.themeId,
    'data-theme-override': 'true',
    'data-theme-mismatch': page.isMismatch && 'true',
    'data-scenic': look.isScenic && 'true',
  };
  for (const [name, value] of Object.entries(attributes)) {
    if (value) root.setAttribute(name, value);
    else root.removeAttribute(name);
  }

  const image = look.isScenic && look.resolvedTheme.backgroundImage;
  root.style.setProperty('--background-image', image ? cssUrl(image) : null);

  const hasTheme = Object.keys(look.resolvedTheme).length > 0;
  styleElement().textContent = hasTheme ? `:root {\n  ${themeToCSS(look.resolvedTheme, look.isDark, isColor)}\n}` : '';

  // All elements change their colours together. Otherwise, those with a transition would lag behind the others.
  for (const animation of document.getAnimations()) {
    if (animation instanceof CSSTransition) animation.finish();
  }
}

/**
 * Whether the text is a complete CSS colour. The browser also accepts a colour with an open bracket, quote or comment,
 * which would make the rest of the stylesheet invalid.
 */
function isColor(value: string): boolean {
  const isClosed = /^[\w\s#%.,/()+-]+$/.test(value) && value.split('(').length === value.split(')').length;
  return isClosed && CSS.supports('color', value);
}

function cssUrl(address: string): string {
  return `url("${address.replace(/["\\\n\r\f]/g, (character) => `\\${character.charCodeAt(0).toString(16)} `)}")`;
}

/**
 * Returns the style element for the theme. It is the last element in the head, so that its rules override those of the
 * stylesheet.
 */
function styleElement(): HTMLElement {
  return (
    document.getElementById(STYLE_ID) ??
    document.head.appendChild(Object.assign(document.createElement('style'), { id: STYLE_ID }))
  );
}
