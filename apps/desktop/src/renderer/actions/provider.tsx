import { type ReactNode, useEffect, useEffectEvent, useState } from 'react';
import { createRequiredContext } from '@/context/required.ts';
import { type ActionId, getAction } from './definitions.ts';
import { formatHotkeyDisplay } from './hotkeys.ts';
import { type ActionRegistry, createActionRegistry } from './registry.ts';

const [ActionContext, useActionRegistry] = createRequiredContext<ActionRegistry>(
  'useActionRegistry must be used within ActionRegistryProvider',
);

export { useActionRegistry };

/** Handles every key before the elements of the page receive it. */
export function ActionRegistryProvider({ children }: { children: ReactNode }) {
  const [registry] = useState(createActionRegistry);
  useEffect(() => {
    window.addEventListener('keydown', registry.dispatch, true);
    return () => window.removeEventListener('keydown', registry.dispatch, true);
  }, [registry]);
  return <ActionContext value={registry}>{children}</ActionContext>;
}

/** Registers the handler of an action while the component is mounted. It always uses the values of the last render. */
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
