import { cleanup, configure } from '@testing-library/react';
import { afterAll, vi } from 'vitest';
import { PATIENCE_MS } from '../apps/desktop/e2e/patience.ts';

configure({ asyncUtilTimeout: PATIENCE_MS });

// A closed menu or dialog returns the focus a moment later, with a timer. Waits for this timer, because it would fail
// after the window of the test has been removed.
afterAll(async () => {
  vi.useRealTimers();
  cleanup();
  await new Promise((resolve) => setTimeout(resolve));
});
