import { type ReactNode, useEffect, useEffectEvent, useId, useState } from 'react';
import { createRequiredContext } from './required.ts';

/** The open dialogs of the window. If the user asks to close the window while a dialog is open, only the dialog closes. */
interface ModalRegistry {
  /** Returns a function that removes the dialog from the registry. */
  registerModal(id: string, close: () => void, priority?: number): () => void;
  hasOpenModals(): boolean;
  /**
   * Closes the dialog with the highest priority. If several dialogs have this priority, closes the oldest of them.
   * Returns false if no dialog is open.
   */
  closeTopModal(): boolean;
}

const [ModalContext, useModalRegistry] = createRequiredContext<ModalRegistry>(
  'useModalRegistry must be used within a ModalProvider',
);

export { useModalRegistry };

export function ModalProvider({ children }: { children: ReactNode }) {
  const [registry] = useState(createRegistry);
  return <ModalContext value={registry}>{children}</ModalContext>;
}

export function useRegisterModal(isOpen: boolean, onClose: () => void, priority = 0): void {
  const registry = useModalRegistry();
  const id = useId();
  const close = useEffectEvent(onClose);
  useEffect(
    () => (isOpen ? registry.registerModal(id, () => close(), priority) : undefined),
    [registry, id, isOpen, priority],
  );
}

function createRegistry(): ModalRegistry {
  const modals = new Map<string, { close: () => void; priority: number }>();
  return {
    registerModal(id, close, priority = 0) {
      modals.set(id, { close, priority });
      return () => void modals.delete(id);
    },
    hasOpenModals: () => modals.size > 0,
    closeTopModal() {
      const [top] = [...modals.values()].toSorted((a, b) => b.priority - a.priority);
      top?.close();
      return top !== undefined;
    },
  };
}
