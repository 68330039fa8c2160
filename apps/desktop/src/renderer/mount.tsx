import './index.css';
import { type ReactNode, StrictMode } from 'react';
import { createRoot } from 'react-dom/client';

/** Draws a page in place of what its document shows while it loads. */
export function mount(page: ReactNode): void {
  const root = document.getElementById('root');
  if (!root) throw new Error('The page document has no element #root');
  createRoot(root).render(<StrictMode>{page}</StrictMode>);
}
