import { vi } from 'vitest';

/**
 * For tests: repeats the attempt until it succeeds. The time limit is long, because browsers and agent runtimes start
 * slowly on a busy machine.
 */
export function eventually<Result>(attempt: () => Result | Promise<Result>): Promise<Result> {
  return vi.waitFor(attempt, { timeout: 90_000, interval: 20 });
}
