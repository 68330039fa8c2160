import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { createRequiredContext } from '@/context/required.ts';
import { type ActionId, getAction } from './definitions.ts';
import { formatHotkeyDisplay } from './hotkeys.ts';
import { type ActionRegistry, createActionRegistry } from './registry.ts';

const [ActionContext, useActionRegistry] = createRequiredContext<ActionRegistry>(
  'useActionRegistry must be used within ActionRegistryProvider',
);

export { useActionRegistry };

/** Runs the actions of hotkeys. It receives every key before the elements of the page do. */
export function ActionRegistryProvider({ children }: { children: ReactNode }) {
  const [registry] = useState(createActionRegistry);
  useEffect(() => {
    window.addEventListener('keydown', registry.dispatch, true);
    return () => window.removeEventListener('keydown', registry.dispatch, true);
  }, [registry]);
  return <ActionContext value={registry}>{children}</ActionContext>;
}

/**
 * Registers a handler for an action while the component is mounted. The handler always sees the values of the latest
 * render.
 */
export function useAction(actionId: ActionId, handler: () => unknown, options?: { enabled?: () => boolean }): void {
  const registry = useActionRegistry();
  const run = useEffectEvent(handler);
  const isEnabled = useEffectEvent(() => options?.enabled?.() ?? true);
  useEffect(
    () => registry.register({ actionId, handler: () => void run(), enabled: () => isEnabled() }),
    [registry, actionId],
  );
}

export function useActionLabel(actionId: ActionId) {
  const { label, description } = getAction(actionId);
  return { label, description, hotkey: getHotkeyDisplay(actionId) };
}

export function getHotkeyDisplay(actionId: ActionId): string {
  return formatHotkeyDisplay(getAction(actionId).defaultHotkey);
}
