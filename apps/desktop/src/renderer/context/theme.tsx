/*
 * Combines the stored preferences, the system's mode and the loaded theme resources into one look,
 * applies it to the document and passes it to the components below. A change made through the
 * context is saved in this window first and then broadcast. While a resource is loading, the
 * document and the look in the context stay as they were, although the chosen theme id has already
 * moved on.
 */
import type { ThemeFile } from '@zorva-agent/core';
import { type ReactNode, useLayoutEffect, useMemo, useState } from 'react';
import { useResource } from '@/atoms/resource.ts';
import { recolorIcons } from '@/lib/icon-cache.ts';
import { KEYS, set } from '@/lib/local-storage.ts';
import { createRequiredContext } from './required.ts';
import { type Appearance, applyLook, type Look, resolveLook } from './theme-look.ts';
import {
  configuredTheme,
  createPresetTheme,
  createWorkspaceTheme,
  type FontFamily,
  type StoredTheme,
  type ThemeMode,
  themeOverrides,
  useStoredTheme,
  useSystemPreference,
} from './theme-sources.ts';

export type { FontFamily, ThemeMode };

export interface ThemeContextType extends Look {
  mode: ThemeMode;
  /** The theme of all workspaces that have no theme of their own. */
  colorTheme: string;
  font: FontFamily;
  setMode: (mode: ThemeMode) => void;
  setColorTheme: (id: string) => void;
  setFont: (font: FontFamily) => void;
  activeWorkspaceId: string | null;
  workspaceColorTheme: string | null;
  /**
   * Sets the theme of a workspace, by default the window's. If the theme cannot be stored, rejects and keeps the old
   * one.
   */
  setWorkspaceColorTheme: (id: string | null, workspaceId?: string) => Promise<void>;
  /**
   * The mode after `system` has been replaced by the system's choice. `isDark` can still be true
   * when this is `light`, because some themes force a dark look.
   */
  resolvedMode: Appearance;
  systemPreference: Appearance;
  /**
   * Changes as soon as another theme is chosen, whereas the fields from `Look` describe the
   * previous theme until loading has ended.
   */
  effectiveColorTheme: string;
  /**
   * A theme that the window shows while the user looks through the themes. It is not stored, and other windows do not
   * show it.
   */
  previewColorTheme: string | null;
  setPreviewColorTheme: (id: string | null) => void;
  presetTheme: ThemeFile | null;
}

interface ThemeProviderProps {
  children: ReactNode;
  defaultMode?: ThemeMode;
  defaultColorTheme?: string;
  defaultFont?: FontFamily;
  activeWorkspaceId?: string | null;
}

const [ThemeContext, useTheme] = createRequiredContext<ThemeContextType>(
  'useTheme must be used within a ThemeProvider',
);

export { useTheme };

export function ThemeProvider({
  children,
  defaultMode = 'system',
  defaultColorTheme = 'default',
  defaultFont = 'system',
  activeWorkspaceId = null,
}: ThemeProviderProps) {
  const [stored, saveTheme] = useStoredTheme();
  const [previewColorTheme, setPreviewColorTheme] = useState<string | null>(null);
  const systemPreference = useSystemPreference();
  const configured = useResource(configuredTheme);
  const overrides = useResource(themeOverrides);
  // Each call creates a new resource with its own atom, so it has to be kept between renders until
  // the workspace changes.
  const workspace = useResource(useMemo(() => createWorkspaceTheme(activeWorkspaceId), [activeWorkspaceId]));

  const { mode = defaultMode, font = defaultFont } = stored;
  // The stored theme counts only if the user chose it. `||` also replaces an empty id with the
  // default.
  const colorTheme = (stored.isUserOverride ? stored.colorTheme : configured.value) || defaultColorTheme;
  const resolvedMode = mode === 'system' ? systemPreference : mode;
  // The preview wins over the workspace's theme, which wins over the general one. With no preview,
  // a workspace theme `a` and a general theme `b`, the result is `a`.
  const themeId = (previewColorTheme ?? workspace.value ?? colorTheme) || 'default';
  const preset = useResource(useMemo(() => createPresetTheme(themeId), [themeId]));

  const loadedLook = useMemo(
    () => resolveLook(preset.value, overrides.value, resolvedMode),
    [preset.value, overrides.value, resolvedMode],
  );
  const isLoading = [configured, overrides, workspace, preset].some(({ loading }) => loading);
  // The window keeps its old look until everything is loaded, so that it never shows a mixture of two themes.
  const [look, setLook] = useState(loadedLook);
  // Setting state during rendering makes React render again before it continues with the children.
  // The comparison ends the loop, and it relies on `loadedLook` being memoized.
  if (!isLoading && look !== loadedLook) setLook(loadedLook);
  // True, for example, if the user chose `dark` on a light system, or if the theme does not
  // support the mode in use.
  const isMismatch = !look.supportsMode || resolvedMode !== systemPreference;

  useLayoutEffect(() => {
    // At this point `themeId` may already name the new theme while `look` is the old one, so
    // applying them would mix the two.
    if (isLoading) return;
    applyLook(look, { themeId, font, isMismatch });
    set(KEYS.themeForcesDark, look.forcesDark);
    recolorIcons();
  }, [isLoading, look, themeId, font, isMismatch]);

  function change(changes: StoredTheme) {
    // Stores the values in effect, defaults included, with the changes on top. `isUserOverride` is
    // carried over, so a change of only the mode leaves the configuration file's theme in force
    // here.
    const next = { mode, colorTheme, font, isUserOverride: stored.isUserOverride, ...changes };
    saveTheme(next);
    window.appBridge
      ?.broadcastThemePreferences({ mode: next.mode, colorTheme: next.colorTheme, font: next.font })
      .catch(logFailure);
  }

  async function setWorkspaceColorTheme(id: string | null, workspaceId = activeWorkspaceId) {
    if (!workspaceId) return;
    // Must come first: if it rejects, neither the reload nor the broadcast happens. The broadcast
    // is not awaited, so its failure is only logged.
    await window.appBridge?.setWorkspaceColorTheme(workspaceId, id);
    if (workspaceId === activeWorkspaceId) await workspace.reload();
    window.appBridge?.broadcastWorkspaceThemeChange(workspaceId, id).catch(logFailure);
  }

  const theme: ThemeContextType = {
    ...look,
    mode,
    colorTheme,
    font,
    setMode: (next) => change({ mode: next }),
    setColorTheme: (id) => change({ colorTheme: id, isUserOverride: true }),
    setFont: (next) => change({ font: next }),
    activeWorkspaceId,
    workspaceColorTheme: workspace.value,
    setWorkspaceColorTheme,
    resolvedMode,
    systemPreference,
    effectiveColorTheme: themeId,
    previewColorTheme,
    setPreviewColorTheme,
    presetTheme: preset.value,
  };
  return <ThemeContext value={theme}>{children}</ThemeContext>;
}

function logFailure(error: unknown): void {
  console.error('[Theme] Failed to pass on a change:', error);
}
