/*
 * Checks `resolveLook` with a table of themes, then renders `ThemeProvider` with a stubbed bridge.
 * The test settles each request for a preset by hand, so it decides in which order the themes
 * arrive.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import type { ThemeFile } from '@zorva-agent/core';
import { afterEach, expect, test, vi } from 'vitest';
import { resolveLook } from './theme-look.ts';
import { ThemeProvider, useTheme } from './theme.tsx';

afterEach(cleanup);
document.getAnimations = () => []; // The simulated document does not have this function.

const shikiTheme = { light: 'day', dark: 'night' };

// The light-only case separates two values: dark mode still gives `isDark`, but the code colours
// need `isDark && supports('dark')`, which is false, so `day` is used.
test.each<[string, ThemeFile, 'light' | 'dark', object]>([
  [
    'a dark-only theme is dark in the light mode',
    { supportedModes: ['dark'] },
    'light',
    { isDark: true, supportsMode: false, shikiTheme: 'night' },
  ],
  [
    'a light-only theme keeps its light code colours',
    { supportedModes: ['light'] },
    'dark',
    { isDark: true, shikiTheme: 'day' },
  ],
  ['a picture makes it dark', { mode: 'scenic', backgroundImage: 'data:,' }, 'light', { isDark: true, isScenic: true }],
  ['a scenic theme without a picture forces nothing', { mode: 'scenic' }, 'light', { isDark: false, isScenic: false }],
])('%s', (_, preset, mode, look) => expect(resolveLook({ ...preset, shikiTheme }, null, mode)).toMatchObject(look));

test('the old theme stays until the newest one is loaded, and a missing theme gives the default look', async () => {
  const requests = new Map<string, { resolve: (preset: unknown) => void; reject: (error: Error) => void }>();
  vi.stubGlobal('appBridge', {
    getColorTheme: async () => 'default',
    getAppTheme: async () => null,
    onAppThemeChange: () => () => {},
    onThemePreferencesChange: () => () => {},
    loadPresetTheme: (id: string) => new Promise((resolve, reject) => requests.set(id, { resolve, reject })),
  });
  const { result } = renderHook(useTheme, { wrapper: ThemeProvider });
  const show = (id: string) => act(async () => result.current.setPreviewColorTheme(id));
  // The accent equals the theme's id, so the stylesheet tells which theme is applied.
  const answer = (accent: string) => act(async () => requests.get(accent)?.resolve({ theme: { accent } }));
  const style = () => document.getElementById('zorva-theme-overrides')?.textContent;

  await show('red');
  await answer('red');
  await show('green');
  await show('blue');
  // Blue is still loading here, so the provider's layout effect returns early and the red rules
  // stay.
  expect(style()).toContain('--accent: red');
  await answer('blue');
  // Green answers last, but the provider now reads the resource made for blue, so the late answer
  // must not change the page.
  await answer('green');
  expect(style()).toContain('--accent: blue');

  await show('broken');
  await act(async () => requests.get('broken')?.reject(new Error('unreadable')));
  // Without a preset or overrides the merged theme has no keys, and `applyLook` then empties the
  // style element.
  expect(style()).toBe('');
});
