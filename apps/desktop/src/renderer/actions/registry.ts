import { isComposing } from '@zorva-agent/ui/lib/composition.ts';
import { hasOpenDialog } from '@/lib/overlay-detection.ts';
import { type ActionId, actionList } from './definitions.ts';
import { matchesHotkey } from './hotkeys.ts';

export interface ActionHandler {
  actionId: ActionId;
  handler: () => void;
  enabled?: () => boolean;
}

export type ActionRegistry = ReturnType<typeof createActionRegistry>;

/** Who can carry out which action. Of several, the first that is enabled does. */
export function createActionRegistry() {
  const handlers = new Set<ActionHandler>();
  const findHandler = (id: ActionId) =>
    [...handlers].find(({ actionId, enabled }) => actionId === id && (enabled?.() ?? true))?.handler;
  let lastKey: KeyboardEvent | undefined;

  return {
    /** The returned function ends the registration. */
    register(handler: ActionHandler): () => void {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },

    /** For a button or a menu that does what the hotkey does. */
    execute: (id: ActionId): void => findHandler(id)?.(),

    /** A key that runs no action goes on to the page as it is. */
    dispatch(event: KeyboardEvent): void {
      if (isComposing(event) || event.key === 'Shift') return;
      const isWalkingBack = continuesWalkBack(lastKey, event);
      lastKey = event;
      if (isWalkingBack) return;
      const field = textFieldOf(event);
      for (const { id, defaultHotkey, inputSafe, dialogSafe, repeats } of actionList) {
        if (!matchesHotkey(event, defaultHotkey)) continue;
        if (field && (!inputSafe || (defaultHotkey === 'escape' && hasSelection(field)))) continue;
        const handler = findHandler(id);
        if (!handler || (!dialogSafe && hasOpenDialog())) continue;
        event.preventDefault();
        event.stopPropagation();
        if (!event.repeat || repeats) handler();
        return;
      }
    },
  };
}

/** Shift+Tab that has moved the focus goes on moving it: one press too many must not switch a chat to Execute. */
function continuesWalkBack(before: KeyboardEvent | undefined, event: KeyboardEvent): boolean {
  if (!before || before.defaultPrevented || event.target === document.body) return false;
  return matchesHotkey(before, 'shift+tab') && matchesHotkey(event, 'shift+tab');
}

function textFieldOf({ target }: Event): HTMLElement | null {
  return target instanceof HTMLElement && (target.isContentEditable || target.matches('input, textarea'))
    ? target
    : null;
}

function hasSelection(field: HTMLElement): boolean {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) {
    return field.selectionStart !== field.selectionEnd;
  }
  return Boolean(getSelection()?.toString());
}
