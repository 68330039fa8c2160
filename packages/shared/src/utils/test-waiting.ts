import { vi } from 'vitest';

/** For tests: tries until it works. Generous: browsers and agent runtimes start slowly on a busy machine. */
export function eventually<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(attempt, { timeout: 90_000, interval: 20 });
}
