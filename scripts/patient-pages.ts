import { cleanup, configure } from '@testing-library/react';
import { afterAll, vi } from 'vitest';
import { PATIENCE_MS } from '../apps/desktop/e2e/patience.ts';

configure({ asyncUtilTimeout: PATIENCE_MS });

// A closed menu or dialog gives the focus back in a timer, which fails once the file's window is gone.
afterAll(async () => {
  vi.useRealTimers();
  cleanup();
  await new Promise((resolve) => setTimeout(resolve));
});
