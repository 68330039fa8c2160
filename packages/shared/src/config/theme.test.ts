import { expect, test } from 'vitest';
import { getShikiTheme, hexToRgbValues, mergeThemes, themeToCSS } from './theme.ts';

test('an override changes single colours, also dark ones, and never the name', () => {
  const base = { name: 'A', accent: 'red', info: 'gold', dark: { accent: 'pink', info: 'tan' } };
  const override = { name: 'B', accent: 'blue', info: undefined, mode: 'scenic' as const, dark: { accent: 'cyan' } };
  expect(mergeThemes(base, override)).toEqual({
    name: 'A',
    accent: 'blue',
    info: 'gold',
    mode: 'scenic',
    dark: { accent: 'cyan', info: 'tan' },
  });
  expect(base.dark.accent).toBe('pink');
});

test.each([
  ['#8b5cf6', 0.7, '97, 64, 172'],
  ['FFF', 0.7, '179, 179, 179'],
  ['#8b5cf680', 1, null],
  ['oklch(0.5 0.1 20)', 1, null],
])('the RGB values of %s, multiplied by %d', (color, factor, channels) =>
  expect(hexToRgbValues(color, factor)).toBe(channels),
);

test('the dark appearance uses the light colours that it does not replace, and surfaces fall back to the background', () => {
  const theme = { background: '#fff', foreground: '#000', popover: '#eee', dark: { background: '#111' } };
  expect(themeToCSS(theme, true).split('\n  ')).toEqual([
    '--background: #111;',
    '--foreground: #000;',
    '--foreground-rgb: 0, 0, 0;',
    '--paper: #111;',
    '--navigator: #111;',
    '--input: #111;',
    '--popover: #eee;',
    '--popover-solid: #eee;',
    '--theme-mode: solid;',
  ]);
});

test('a value that is not a colour is ignored', () => {
  const css = themeToCSS({ background: 'x}', accent: 'red', dark: { accent: 'y}' } }, true, (value) => value === 'red');
  expect(css).not.toContain('}');
  expect(css).toContain('--accent: red;\n  --paper: var(--background);');
});

test('code gets a default theme for an appearance that the preset leaves out', () => {
  expect([true, false].map((isDark) => getShikiTheme({ dark: 'dracula' }, isDark))).toEqual([
    'dracula',
    'github-light',
  ]);
});
