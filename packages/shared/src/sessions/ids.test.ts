import { afterEach, expect, test, vi } from 'vitest';
import { generateUniqueSessionId, validateSessionId } from './ids.ts';

afterEach(() => vi.unstubAllEnvs());

/**
 * Stands for the ids in use. It contains every id except those that match `free`. A list of ids is not possible,
 * because their words are random.
 */
class AllBut extends Set<string> {
  readonly #free: RegExp;
  constructor(free: RegExp) {
    super();
    this.#free = free;
  }
  override has(id: string): boolean {
    return !this.#free.test(id);
  }
}

test('An id begins with the local day and takes the first free number', () => {
  vi.stubEnv('TZ', 'America/Los_Angeles');
  const lateOnThe21st = new Date('2026-12-22T06:00:00Z');
  expect(generateUniqueSessionId([], lateOnThe21st)).toMatch(/^261221-[a-z]{3,9}-[a-z]{3,9}$/);
  expect(generateUniqueSessionId(new AllBut(/-([6-9]|[1-9]\d)$/), lateOnThe21st)).toMatch(/^261221-[a-z]+-[a-z]+-6$/);
  expect(generateUniqueSessionId(new AllBut(/-100$/), lateOnThe21st)).toMatch(/^261221-[a-z]+-[a-z]+-[\da-f]{1,4}$/);
});

test.each([
  [undefined, 'Session ID is required'],
  ['', 'Session ID is required'],
  ['../x', 'path traversal detected'],
  ['a/b', 'path traversal detected'],
  ['x/', 'path traversal detected'],
  ['a.b', 'Invalid session ID format'],
  ['..', 'Invalid session ID format'],
  ['x\n', 'Invalid session ID format'],
])('%j is not a valid id', (id, reason) => expect(() => validateSessionId(id)).toThrow(reason));
