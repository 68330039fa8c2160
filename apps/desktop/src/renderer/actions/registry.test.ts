import { expect, test } from 'vitest';
import { type ActionId, actionList } from './definitions.ts';
import { createActionRegistry } from './registry.ts';

function press(init: KeyboardEventInit, target = document.body, isEnabled = (_: ActionId) => true): ActionId | null {
  const registry = createActionRegistry();
  let ran: ActionId | null = null;
  for (const { id } of actionList) {
    registry.register({ actionId: id, handler: () => (ran = id), enabled: () => isEnabled(id) });
  }
  const event = new KeyboardEvent('keydown', { cancelable: true, ...init });
  target.addEventListener('keydown', registry.dispatch, { once: true });
  target.dispatchEvent(event);
  return ran;
}

const escape = { key: 'Escape', code: 'Escape' };

test.each<[string, KeyboardEventInit, ActionId | null]>([
  ['the Japanese [', { key: '[', code: 'BracketRight', ctrlKey: true }, 'nav.goBack'],
  ['the Japanese ]', { key: ']', code: 'Backslash', ctrlKey: true }, 'nav.goForward'],
  ['the Japanese @', { key: '@', code: 'BracketLeft', ctrlKey: true }, null],
  ['a Russian letter', { key: 'т', code: 'KeyN', ctrlKey: true }, 'app.newChat'],
  ['the French a, which lies on q', { key: 'a', code: 'KeyQ', ctrlKey: true }, 'sessionList.selectAll'],
  ['with Shift', { key: 'N', code: 'KeyN', ctrlKey: true, shiftKey: true }, 'app.newWindow'],
  ['with Alt', { key: 'n', code: 'KeyN', ctrlKey: true, altKey: true }, null],
  ['Escape that cancels a conversion', { ...escape, isComposing: true }, null],
  ['Escape that is held down', { ...escape, repeat: true }, null],
  ['a held key that makes something', { key: 'n', ctrlKey: true, repeat: true }, null],
  ['a held key that takes steps', { key: 'g', ctrlKey: true, repeat: true }, 'chat.nextSearchMatch'],
])('%s', (_, init, action) => expect(press(init)).toBe(action));

test('if two actions have the same key, the first enabled one runs', () => {
  expect(press(escape)).toBe('sessionList.clearSelection');
  expect(press(escape, document.body, (id) => id.startsWith('chat'))).toBe('chat.stopProcessing');
});

test('a text field handles its own keys, and also Escape while text in it is selected', () => {
  const field = Object.assign(document.createElement('input'), { value: 'text' });
  expect(press({ key: 'a', ctrlKey: true }, field)).toBeNull();
  expect(press({ key: 'ArrowLeft', code: 'ArrowLeft', ctrlKey: true }, field)).toBeNull();
  expect(press({ key: 'A', ctrlKey: true, shiftKey: true }, field)).toBe('app.toggleTheme');
  expect(press({ key: '[', ctrlKey: true }, field)).toBe('nav.goBack');
  expect(press(escape, field)).toBe('sessionList.clearSelection');
  field.select();
  expect(press(escape, field)).toBeNull();
});

test('actions do not run behind an open dialog, but they do behind a popover', () => {
  const layer = Object.assign(document.createElement('div'), { role: 'dialog' });
  layer.dataset.state = 'open';
  document.body.append(layer);
  expect(press({ key: 'n', ctrlKey: true })).toBeNull();
  expect(press({ key: 'q', ctrlKey: true })).toBe('app.quit');
  layer.dataset.state = 'closed'; // the state of a dialog that is fading out
  expect(press({ key: 'n', ctrlKey: true })).toBe('app.newChat');
  layer.dataset.state = 'open';
  layer.toggleAttribute('data-radix-popper-content-wrapper');
  expect(press({ key: 'n', ctrlKey: true })).toBe('app.newChat');
  layer.remove();
});
