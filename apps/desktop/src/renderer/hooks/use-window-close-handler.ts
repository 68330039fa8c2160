import { useEffect } from 'react';
import { useModalRegistry } from '@/context/modal.tsx';
import { dismissShellDialog } from '@/lib/overlay-detection.ts';

/** When the window is asked to close while a dialog is open, closes only the dialog. */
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
