/*
 * Checks the permission questions that are asked without an agent: the refusal when nobody can be
 * asked, and the pairing of each answer with its question. The handler belongs to the module and
 * not to a test, so it is removed after each one.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  clearGlobalPermissions,
  requestToolPermission,
  resolveGlobalPermission,
  setGlobalPermissionHandler,
} from './global-permissions.ts';

const ask = (command: string) => requestToolPermission('Bash', command, `Execute: ${command}`);

afterEach(() => {
  vi.restoreAllMocks();
  setGlobalPermissionHandler(null);
});

test('without a handler, the answer is no', async () => {
  expect(await ask('ls')).toBe(false);
});

test('questions in the same millisecond get their own answers, and a cleared one gets none', async () => {
  // Freezes the clock, so that the time in the request ids cannot tell the questions apart.
  vi.spyOn(Date, 'now').mockReturnValue(7);
  const ids = new Map<string | undefined, string>();
  setGlobalPermissionHandler(({ command, requestId }) => ids.set(command, requestId));
  const answer = (command: string, isAllowed: boolean) => resolveGlobalPermission(ids.get(command) ?? '', isAllowed);

  const both = Promise.all([ask('make'), ask('rm -r build')]);
  answer('make', true);
  answer('rm -r build', false);
  expect(await both).toEqual([true, false]);

  const forgotten = ask('make install');
  clearGlobalPermissions();
  const later = ask('reboot');
  // This late answer carries the id of the cleared question. If `reboot` had been given the same
  // id, it would now be allowed.
  answer('make install', true);
  // The plain string wins the race only if both promises before it are still pending.
  expect(await Promise.race([forgotten, later, 'unanswered'])).toBe('unanswered');
});
