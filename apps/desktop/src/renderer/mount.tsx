import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { moveInMenu } from '@/lib/menu-keys.ts';

/** Renders a page in the place of what the document shows while it loads. */
export function mount(page: ReactNode): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page document has no element #root');
  window.addEventListener('keydown', moveInMenu, true);
  // Logs the errors that an error boundary catches as warnings. The boundary already reports these errors, and
  // `console.error` would report them a second time.
  createRoot(root, { onCaughtError: (error) => console.warn(error) }).render(<StrictMode>{page}</StrictMode>);
}
