import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

/** Renders a page. It replaces what the document shows during loading. */
export function mount(page: ReactNode): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page document has no element #root');
  // An error boundary reports the errors that it catches. They are logged as warnings here, because errors in the log
  // are reported too.
  createRoot(root, { onCaughtError: (error) => console.warn(error) }).render(<StrictMode>{page}</StrictMode>);
}
