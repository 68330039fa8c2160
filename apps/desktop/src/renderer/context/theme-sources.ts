import { useCallback, useEffect, useState } from 'react';
import * as z from 'zod';
import { get, KEYS, set } from '@/lib/local-storage.ts';
import type { Appearance } from './theme-look.ts';

// Where a window's look comes from: the user's preferences, the system, and files that the main process reads.

const storedThemeSchema = z
  .object({
    mode: z.enum(['light', 'dark', 'system']).optional().catch(undefined),
    colorTheme: z.string().optional().catch(undefined),
    font: z.enum(['inter', 'system']).optional().catch(undefined),
    /** Until a colour theme has been picked, the configuration's holds. */
    isUserOverride: z.boolean().optional().catch(undefined),
  })
  .catch({});

export type StoredTheme = z.infer<typeof storedThemeSchema>;
export type ThemeMode = NonNullable<StoredTheme['mode']>;
export type FontFamily = NonNullable<StoredTheme['font']>;

/** The preferences, which follow changes made in other windows. */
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
    // The main process knows the system's appearance only from the pages, so the query is the first to know.
    const follow = () => setIsDark(query.matches);
    follow();
    query.addEventListener('change', follow);
    return () => query.removeEventListener('change', follow);
  }, [query]);
  return isDark ? 'dark' : 'light';
}

/** Both must stay the same functions. */
interface Source<Value> {
  load: (key: string) => Promise<Value | null>;
  subscribe?: (key: string, onChange: (value: Value | null) => void) => () => void;
}

/**
 * A value of the main process: null without a key, and when it cannot be had. The previous key's value stays until the
 * new one is there, and an answer that a newer key or a change has overtaken is dropped.
 */
export function useLoaded<Value>(source: Source<Value>, key: string | null) {
  const [answer, setAnswer] = useState<{ key: string; value: Value | null }>();
  const wanted = window.appBridge ? key : null;

  useEffect(() => {
    if (wanted === null) return undefined;
    let isOvertaken = false;
    const take = (value: Value | null) => {
      if (!isOvertaken) setAnswer({ key: wanted, value });
    };
    source.load(wanted).then(take, () => take(null));
    const unsubscribe = source.subscribe?.(wanted, (value) => {
      isOvertaken = true;
      setAnswer({ key: wanted, value });
    });
    return () => {
      isOvertaken = true;
      unsubscribe?.();
    };
  }, [source, wanted]);

  return {
    value: wanted === null ? null : (answer?.value ?? null),
    isLoading: wanted !== null && answer?.key !== wanted,
    set: (value: Value | null) => wanted !== null && setAnswer({ key: wanted, value }),
  };
}

function defineSource<Value>(source: Source<Value>): Source<Value> {
  return source;
}

export const themeSources = {
  configured: defineSource({ load: () => window.appBridge.getColorTheme() }),
  preset: defineSource({ load: async (id) => (await window.appBridge.loadPresetTheme(id))?.theme ?? null }),
  overrides: defineSource({
    load: () => window.appBridge.getAppTheme(),
    subscribe: (_, onChange) => window.appBridge.onAppThemeChange(onChange),
  }),
  workspace: defineSource({
    load: (id) => window.appBridge.getWorkspaceColorTheme(id),
    subscribe: (id, onChange) =>
      window.appBridge.onWorkspaceThemeChange(({ workspaceId, themeId }) => {
        if (workspaceId === id) onChange(themeId);
      }),
  }),
};
