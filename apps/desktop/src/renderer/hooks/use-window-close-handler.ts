import { useEffect } from 'react';
import { useModalRegistry } from '@/context/modal.tsx';

/** Answers the request to close the window: an open dialog closes in its place. */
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
