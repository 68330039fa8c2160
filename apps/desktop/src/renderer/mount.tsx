import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

/** Draws a page in place of what its document shows while it loads. */
export function mount(page: ReactNode): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page document has no element #root');
  // A boundary tells of what it has caught itself: logged as an error here, it would be reported twice.
  createRoot(root, { onCaughtError: (error) => console.warn(error) }).render(<StrictMode>{page}</StrictMode>);
}
