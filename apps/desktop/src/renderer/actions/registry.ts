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

/** Stores the handlers of the actions. If an action has several handlers, the first enabled one runs. */
export function createActionRegistry() {
  const handlers = new Set<ActionHandler>();
  const findHandler = (id: ActionId) =>
    [...handlers].find(({ actionId, enabled }) => actionId === id && (enabled?.() ?? true))?.handler;
  let lastKey: KeyboardEvent | undefined;

  return {
    /** Adds a handler. Returns a function that removes it. */
    register(handler: ActionHandler): () => void {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },

    /** Runs an action without its hotkey, for buttons and menu entries. */
    execute: (id: ActionId): void => findHandler(id)?.(),

    /** Runs the action whose hotkey was pressed. All other keys reach the page unchanged. */
    dispatch(event: KeyboardEvent): void {
      if (isComposing(event) || event.key === 'Shift') return;
      // While Enter is held down, the browser would press the focused button again and again.
      if (event.repeat && event.key === 'Enter' && event.target instanceof HTMLButtonElement) event.preventDefault();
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

/**
 * Whether the user is moving the focus backwards with Shift+Tab. After one Shift+Tab has moved the focus, the next one
 * must move it too. It could otherwise reach the action that switches the permission mode, and switch a chat to Execute
 * by accident.
 */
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
