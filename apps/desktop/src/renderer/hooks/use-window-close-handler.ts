import { useEffect } from 'react';
import { useModalRegistry } from '@/context/modal.tsx';
import { dismissShellDialog } from '@/lib/overlay-detection.ts';

/** Makes a request to close the window close only the top dialog, if one is open. */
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
