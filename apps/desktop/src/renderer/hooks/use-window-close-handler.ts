import { useEffect } from 'react';
import { useModalRegistry } from '@/context/modal.tsx';
import { dismissShellDialog } from '@/lib/overlay-detection.ts';

/** If a dialog is open when the user closes the window, closes only the top dialog. */
export function useWindowCloseHandler(): void {
  const modals = useModalRegistry();
  useEffect(() => {
    const { appBridge } = window;
    return appBridge.onCloseRequested(() => {
      const staysOpen = dismissShellDialog() || modals.closeTopModal();
      return void (staysOpen ? appBridge.cancelCloseWindow() : appBridge.confirmCloseWindow());
    });
  }, [modals]);
}
