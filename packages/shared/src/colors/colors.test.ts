import type { EntityColor } from '@zorva-agent/core';
import { describe, expect, test } from 'vitest';
import { isValidCSSColor, migrateColorValue, migrateLabelColors, resolveEntityColor } from './index.ts';
import { EntityColorSchema } from './schema.ts';

function faultsOf(color: unknown): string[] {
  return EntityColorSchema.safeParse(color).error?.issues.map(({ message }) => message) ?? [];
}

test.each([
  ['accent', 'var(--accent)'],
  ['foreground/100', 'color-mix(in oklch, var(--foreground) 100%, transparent)'],
  ['foreground/0', 'color-mix(in oklch, var(--foreground) 0%, transparent)'],
])('%s follows the theme', (color, css) => {
  expect(faultsOf(color)).toEqual([]);
  expect(resolveEntityColor(color as EntityColor, true)).toBe(css);
});

test.each(['foreground/101', 'foreground/-5', 'foreground/0.5', 'accent/', 'accent/50/50', 'Accent', 'orange', ''])(
  '"%s" is refused, and drawn in the colour of the text',
  (color) => {
    expect(faultsOf(color)).toEqual([expect.stringContaining(`Invalid color "${color}"`)]);
    expect(resolveEntityColor(color as EntityColor, false)).toBe('var(--foreground)');
  },
);

test.each([
  [{ light: '#EF4444', dark: '#F87171' }, '#EF4444', '#F87171'],
  [{ light: '#EF4444' }, '#EF4444', '#f47c7c'],
  [{ light: '#000000' }, '#000000', '#4d4d4d'],
  [{ light: '#EF444480' }, '#EF444480', '#f47c7c80'],
  [{ light: '#F00' }, '#F00', '#F00'],
  [{ light: 'oklch(0.7 0.15 20)' }, 'oklch(0.7 0.15 20)', 'oklch(0.7 0.15 20)'],
])('%j in light and dark mode', (color, light, dark) => {
  expect(faultsOf(color)).toEqual([]);
  expect([resolveEntityColor(color, false), resolveEntityColor(color, true)]).toEqual([light, dark]);
});

test('every error in a custom colour is reported', () => {
  expect(faultsOf({ dark: 'blue' })).toEqual([expect.stringContaining('requires a "light" field')]);
  expect(faultsOf({ light: 'red', dark: 'blue' })).toEqual([
    expect.stringContaining('Invalid "light" color "red"'),
    expect.stringContaining('Invalid "dark" color "blue"'),
  ]);
  expect(faultsOf(5)).toEqual([expect.stringContaining('(got number)')]);
  expect(faultsOf(null)).toEqual([expect.stringContaining('(got object)')]);
  expect(faultsOf(['accent'])).toEqual([expect.stringContaining('(got object)')]);
});

test.each([
  ['rgb(239, 68, 68)', true],
  ['rgba( 239,68,68 , 0.5 )', true],
  ['oklch(0.7 0.15 20 / 50%)', true],
  ['hsl(0, 84%, 60%)', true],
  ['hsl(0, 84 %, 60%)', false],
  ['rgb(239 68 68)', false],
  ['oklch(70% 0.15 20)', false],
  ['#EF44', false],
  ['EF4444', false],
  ['#EF4444; background: url(x)', false],
])('%s as a CSS colour: %s', (color, valid) => expect(isValidCSSColor(color)).toBe(valid));

describe('colours of older versions', () => {
  test.each([
    ['text-error', 'destructive'],
    ['text-warning', 'info'],
    ['text-foreground/7', 'foreground/7'],
    ['text-foreground/150', 'foreground/100'],
    ['#ef4444', { light: '#ef4444' }],
  ])('%s', (old, migrated) => expect(migrateColorValue(old)).toEqual({ migrated, changed: true }));

  test.each(['accent', '#F00', 'text-unknown', 'constructor', undefined, null, 5, { dark: 'text-error' }])(
    '%j stays',
    (color) => expect(migrateColorValue(color)).toBeNull(),
  );

  test('are found at any depth of a label tree', () => {
    const old = JSON.parse('{ "id": "c", "name": "C", "color": "text-success" }');
    const labels = [
      { id: 'a', name: 'A', children: [{ id: 'b', name: 'B', children: [old] }] },
      { id: 'd', name: 'D' },
    ];
    expect(migrateLabelColors({ labels })).toBe(true);
    expect(old.color).toBe('success');
    expect(migrateLabelColors({ labels })).toBe(false);
  });
});
