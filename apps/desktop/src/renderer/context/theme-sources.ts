import type { ThemeFile } from '@zorva-agent/core';
import { atom } from 'jotai';
import { useCallback, useEffect, useState } from 'react';
import * as z from 'zod';
import { applicationAtom, createResource } from '@/atoms/resource.ts';
import { get, KEYS, set } from '@/lib/local-storage.ts';
import type { Appearance } from './theme-look.ts';

// Loads what determines the appearance of a window: the user's preferences, the system's choice between light and dark,
// and the theme files.

const storedThemeSchema = z
  .object({
    mode: z.enum(['light', 'dark', 'system']).optional().catch(undefined),
    colorTheme: z.string().optional().catch(undefined),
    font: z.enum(['inter', 'system']).optional().catch(undefined),
    /** Whether the user has chosen a colour theme. If not, the theme in the configuration file is used. */
    isUserOverride: z.boolean().optional().catch(undefined),
  })
  .catch({});

export type StoredTheme = z.infer<typeof storedThemeSchema>;
export type ThemeMode = NonNullable<StoredTheme['mode']>;
export type FontFamily = NonNullable<StoredTheme['font']>;

/**
 * Returns the stored preferences and a function that saves them. If another window changes the preferences, this window
 * follows.
 */
export function useStoredTheme(): [StoredTheme, (theme: StoredTheme) => void] {
  const [stored, setStored] = useState<StoredTheme>(() => get(KEYS.theme, storedThemeSchema, {}));
  const save = useCallback((theme: StoredTheme) => {
    setStored(theme);
    set(KEYS.theme, theme);
  }, []);
  useEffect(
    () =>
      window.appBridge?.onThemePreferencesChange((preferences) => {
        save(storedThemeSchema.parse({ ...preferences, isUserOverride: true }));
      }),
    [save],
  );
  return [stored, save];
}

export function useSystemPreference(): Appearance {
  const [query] = useState(() => matchMedia('(prefers-color-scheme: dark)'));
  const [isDark, setIsDark] = useState(query.matches);
  useEffect(() => {
    // Reads the system's mode in the page itself. The main process cannot provide it, because it only receives the mode
    // from the pages.
    const follow = () => setIsDark(query.matches);
    follow();
    query.addEventListener('change', follow);
    return () => query.removeEventListener('change', follow);
  }, [query]);
  return isDark ? 'dark' : 'light';
}

/** The colour theme in the configuration file. */
export const configuredTheme = createResource<string | null>({
  name: 'the colour theme',
  keyAtom: applicationAtom,
  initial: null,
  load: () => window.appBridge.getColorTheme(),
});

/** The user's own changes of colours and other values, which apply to every theme. */
export const themeOverrides = createResource<ThemeFile | null>({
  name: 'the changes to the theme',
  keyAtom: applicationAtom,
  initial: null,
  load: () => window.appBridge.getAppTheme(),
  subscribe: (_reload, _key, take) => window.appBridge.onAppThemeChange(take),
});

export function createWorkspaceTheme(workspaceId: string | null) {
  return createResource<string | null>({
    name: "the workspace's colour theme",
    keyAtom: atom(workspaceId),
    initial: null,
    load: (id) => window.appBridge.getWorkspaceColorTheme(id),
    subscribe: (_, id, take) =>
      window.appBridge.onWorkspaceThemeChange((change) => {
        if (change.workspaceId === id) take(change.themeId);
      }),
  });
}

export function createPresetTheme(themeId: string) {
  return createResource<ThemeFile | null>({
    name: `the theme ${themeId}`,
    keyAtom: atom(themeId === 'default' ? null : themeId),
    initial: null,
    load: async (id) => (await window.appBridge.loadPresetTheme(id))?.theme ?? null,
  });
}
