/*
 * Checks how the values of an entry are merged, when a preview keeps or loses its state, how a
 * failing entry is shown, and how the mock bridge rejects requests. The preview tests share one
 * small entry whose component reveals in its text whether it was mounted again.
 */
import { cleanup, render, screen } from '@testing-library/react';
import { useState } from 'react';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import { ThemeProvider } from '@/context/theme.tsx';
import { ensureMockAppBridge } from '../mock-bridge.ts';
import { defineEntry, text } from '../registry/define-entry.ts';
import type { ComponentEntry, PropValues } from '../registry/types.ts';
import { ComponentPreview } from './component-preview.tsx';
import { mergeProps, startingValues } from './prop-values.ts';

// The console is silenced because React reports errors there even when a boundary catches them.
// The bridge has to exist before the last test reads `window.appBridge`.
beforeAll(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  ensureMockAppBridge();
  document.getAnimations = () => []; // The simulated document does not have this function.
});
afterEach(cleanup);

/**
 * `first` keeps the word of the first render. "two after one" therefore means that the same
 * instance got new properties, and "three after three" that a new instance was mounted.
 */
function Word({ word }: { word: string; sample?: string }) {
  const [first] = useState(word);
  if (word === 'bad') throw new Error('That word will not do');
  return `${word} after ${first}`;
}

const entry = defineEntry({
  id: 'word',
  name: 'Word',
  category: 'Chat',
  description: '',
  component: Word,
  props: { word: text('default', '') },
  // `word` also has a control and `sample` has none, so the merge has one contested key and one
  // that only the sample data or a variant can fill.
  mockData: () => ({ word: 'sample', sample: 'sample' }),
});

const preview = (component: ComponentEntry, props: PropValues) => (
  <ThemeProvider>
    <ComponentPreview component={component} props={props} />
  </ThemeProvider>
);

test('a sample value is used only if neither a control nor the variant gives one', () => {
  expect(mergeProps(entry, startingValues(entry))).toEqual({ word: 'default', sample: 'sample' });
  const variant = { name: 'Own', props: { sample: 'own' } };
  expect(mergeProps(entry, startingValues(entry, variant))).toEqual({ word: 'default', sample: 'own' });
});

// The other entry is a copy with the same component, so the changed id is the only thing that can
// make React discard the state.
test('a preview keeps its state when the properties change, but not when another entry is shown', () => {
  const { rerender } = render(preview(entry, { word: 'one' }));
  rerender(preview(entry, { word: 'two' }));
  screen.getByText('two after one');
  rerender(preview({ ...entry, id: 'other' }, { word: 'three' }));
  screen.getByText('three after three');
});

// Each call passes a new properties object, which is what resets the error boundary.
test('an entry that throws shows its error in the preview, until its properties change', () => {
  const { rerender } = render(preview(entry, { word: 'bad' }));
  expect(screen.getByRole('alert').textContent).toContain('That word will not do');
  screen.getByRole('heading', { name: 'Word' });
  rerender(preview(entry, { word: 'good' }));
  screen.getByText('good after good');
});

test('a request that the mock bridge cannot answer fails', async () => {
  await expect(window.appBridge.deleteSession('any')).rejects.toThrow('deleteSession');
  await expect(window.appBridge.sessionCommand('any', { type: 'startOAuth', requestId: '' })).rejects.toThrow(
    'startOAuth',
  );
});
