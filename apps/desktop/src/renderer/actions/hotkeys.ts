import { isMac } from '@/lib/platform.ts';

type KeyPress = Pick<KeyboardEvent, 'key' | 'code' | 'metaKey' | 'ctrlKey' | 'shiftKey' | 'altKey'>;

/**
 * The `code` that an American keyboard reports for a key, by the key's name in a hotkey. Letters are not listed,
 * because their codes follow a rule: "KeyA" for "a".
 */
const CODES: Partial<Record<string, string>> = {
  '[': 'BracketLeft',
  ']': 'BracketRight',
  ',': 'Comma',
  '.': 'Period',
  '/': 'Slash',
  left: 'ArrowLeft',
  right: 'ArrowRight',
  up: 'ArrowUp',
  down: 'ArrowDown',
  escape: 'Escape',
  tab: 'Tab',
};

const KEY_NAMES: Partial<Record<string, string>> = {
  ...(isMac ? { mod: '⌘', shift: '⇧', alt: '⌥' } : { mod: 'Ctrl', shift: 'Shift', alt: 'Alt' }),
  escape: 'Esc',
  tab: 'Tab',
  left: '←',
  right: '→',
};

export function matchesHotkey(event: KeyPress, hotkey: string): boolean {
  const parts = hotkey.split('+');
  return (
    matchesKey(event, parts.at(-1) ?? '') &&
    isModPressed(event) === parts.includes('mod') &&
    event.shiftKey === parts.includes('shift') &&
    event.altKey === parts.includes('alt')
  );
}

export function isModPressed(event: KeyPress): boolean {
  return isMac ? event.metaKey : event.ctrlKey;
}

export function formatHotkeyDisplay(hotkey: string): string {
  return hotkey
    .split('+')
    .map((part) => KEY_NAMES[part] ?? part.toUpperCase())
    .join(isMac ? '' : '+');
}

/**
 * Compares the typed character and not the position of the key, because the same character is in different places on
 * different keyboards. For example, "[" is in another place on a Japanese keyboard than on an American one. Compares
 * the position only if the key types no ASCII character.
 */
function matchesKey({ key, code }: KeyPress, wanted: string): boolean {
  if (/^[!-~]$/.test(key)) return key.toLowerCase() === wanted;
  return code === (CODES[wanted] ?? `Key${wanted.toUpperCase()}`);
}
