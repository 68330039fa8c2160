import { cleanup, configure } from '@testing-library/react';
import { afterAll, vi } from 'vitest';
import { PATIENCE_MS } from '../apps/desktop/e2e/patience.ts';

configure({ asyncUtilTimeout: PATIENCE_MS });

// Closed menus and dialogs use a short timer to return the focus. Such a timer would fail after the window of the test
// has been removed, so this waits for it first.
afterAll(async () => {
  vi.useRealTimers();
  cleanup();
  await new Promise((resolve) => setTimeout(resolve));
});
