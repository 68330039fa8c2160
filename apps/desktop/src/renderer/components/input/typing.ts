/*
 * Decides whether a key press sends the message, and corrects text after an edit: first the
 * capital, then, if that changed nothing and a space was typed, the typography.
 */
import type { SendMessageKey } from '@zorva-agent/core';
import { capitalize } from '@zorva-agent/core/utils';
import type { Edit } from './field/field-editor.ts';
import { stateAt, type FieldState } from './field/pieces.ts';
import { applySmartTypography } from './smart-typography.ts';

type Key = Pick<KeyboardEvent, 'key' | 'shiftKey' | 'metaKey' | 'ctrlKey'>;

export function isSendKey({ key, shiftKey, metaKey, ctrlKey }: Key, setting: SendMessageKey): boolean {
  return key === 'Enter' && (metaKey || ctrlKey || (setting === 'enter' && !shiftKey));
}

/** Corrects the text after an edit. Returns null if there is nothing to correct. */
export function correctEdit({ value, caret, typed, isFromHistory }: Edit, capitalises: boolean): FieldState | null {
  // Otherwise, undoing a correction would at once apply it again.
  if (isFromHistory) return null;
  const capitalised = capitalises ? capitalize(value) : value;
  // Capitals can lengthen the text: "ß" with the caret at 1 becomes "SS" with the caret at 2. A
  // caret at 0 stays there.
  if (capitalised !== value) return stateAt(capitalised, caret && caret + capitalised.length - value.length);
  if (typed !== ' ') return null;
  const { text, cursor, replaced } = applySmartTypography(value, caret);
  return replaced ? stateAt(text, cursor) : null;
}
