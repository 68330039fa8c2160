/*
 * Wraps an element in a hint that shows an action's label and, if there is one, its hotkey, both
 * looked up from the action id.
 */
import { Hint } from '@zorva-agent/ui/ui/tooltip.tsx';
import type { ReactElement } from 'react';
import { type ActionId, useActionLabel } from '@/actions/index.ts';

export function ActionTooltip({ action, children }: { action: ActionId; children: ReactElement }) {
  const { label, hotkey } = useActionLabel(action);
  const hint = (
    <>
      {label}
      {hotkey && <kbd className="ml-2 font-sans text-xs opacity-60">{hotkey}</kbd>}
    </>
  );
  return <Hint label={hint}>{children}</Hint>;
}
