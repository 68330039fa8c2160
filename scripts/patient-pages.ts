import { cleanup, configure } from '@testing-library/react';
import { afterAll, vi } from 'vitest';
import { PATIENCE_MS } from '../apps/desktop/e2e/patience.ts';

configure({ asyncUtilTimeout: PATIENCE_MS });

// Waits for the timers with which closed menus and dialogs return the focus. They would fail after the test's window
// has been removed.
afterAll(async () => {
  vi.useRealTimers();
  cleanup();
  await new Promise((resolve) => setTimeout(resolve));
});
