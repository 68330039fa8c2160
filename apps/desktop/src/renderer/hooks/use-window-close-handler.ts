import { useEffect } from 'react';
import { useModalRegistry } from '@/context/modal.tsx';

/** When the window is asked to close while a dialog is open, closes only the dialog. */
export function useWindowCloseHandler(): void {
  const modals = useModalRegistry();
  useEffect(() => {
    const { appBridge } = window;
    return appBridge.onCloseRequested(() => {
      const staysOpen = closeMessageBox() || modals.closeTopModal();
      return void (staysOpen ? appBridge.cancelCloseWindow() : appBridge.confirmCloseWindow());
    });
  }, [modals]);
}

/** The main process asks its questions in dialogs of its own, which lie above all of the page's. */
function closeMessageBox(): boolean {
  const box = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);
  box?.close();
  return box !== undefined;
}
