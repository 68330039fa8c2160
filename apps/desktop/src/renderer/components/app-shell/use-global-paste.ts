import { useEffect } from 'react';
import { raiseWindowEvent } from '@/lib/window-events.ts';

/** Adds files to the composer if the user pastes them while no text field has the focus. */
export function useGlobalPaste(): void {
  useEffect(() => {
    document.addEventListener('paste', handleGlobalPaste);
    return () => document.removeEventListener('paste', handleGlobalPaste);
  }, []);
}

function handleGlobalPaste(event: ClipboardEvent): void {
  const files = [...(event.clipboardData?.files ?? [])];
  if (files.length === 0 || document.querySelector('[role="dialog"], [role="menu"]')) return;
  // The text field adds the files itself.
  if (event.target instanceof Element && event.target.closest('input, textarea, :read-write')) return;
  event.preventDefault();
  raiseWindowEvent('zorva:paste-files', { files });
}
