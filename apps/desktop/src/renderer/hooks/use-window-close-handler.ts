import { useEffect } from 'react';
import { flushDrafts } from '@/atoms/drafts.ts';
import { useModalRegistry } from '@/context/modal.tsx';

/** Answers the request to close the window: an open dialog closes in its place. */
export function useWindowCloseHandler(): void {
  const modals = useModalRegistry();
  useEffect(() => {
    const { appBridge } = window;
    return appBridge.onCloseRequested(async () => {
      if (closeMessageBox() || modals.closeTopModal()) return appBridge.cancelCloseWindow();
      await flushDrafts();
      await appBridge.confirmCloseWindow();
    });
  }, [modals]);
}

/** The main process asks its questions in dialogs of its own, which lie above all of the page's. */
function closeMessageBox(): boolean {
  const box = [...document.querySelectorAll<HTMLDialogElement>('dialog[open]')].at(-1);
  box?.close();
  return box !== undefined;
}
