/*
 * Checks that a cancelled sign-in, resumed late, cannot take over the wait for a code that belongs
 * to its successor.
 */
import { expect, test, vi } from 'vitest';
import { beginClaudeSignIn, cancelClaudeSignIn, finishClaudeSignIn, hasClaudeSignIn } from './claude-sign-in.ts';
import { setUrlOpener } from './open-url.ts';
import { setRuntimeSignIns, type RuntimeSignIn } from './runtime-sign-in.ts';

test("a sign-in that was cancelled while its page opened does not wait for the next one's code", async () => {
  vi.stubEnv('TOLVAN_CLAUDE_SIGN_IN', 'runtime');
  const opened: (() => void)[] = [];
  setUrlOpener(() => new Promise((resolve) => opened.push(resolve)));
  let starts = 0;
  const signIn: RuntimeSignIn['signIn'] = async ({ open, readCode }) => {
    const url = `https://sign-in.example/?state=${++starts}`;
    await open(url);
    return { accessToken: await readCode(url) };
  };
  setRuntimeSignIns({ anthropic: { signIn } });

  const first = beginClaudeSignIn();
  cancelClaudeSignIn();
  const second = beginClaudeSignIn();
  // The pages finish opening in reverse order, so the second sign-in already awaits its code when
  // the first resumes. If the first then replaced the shared state with its own, `1`, the check
  // for `#1` would refuse `code#2`.
  opened[1]?.();
  await second;
  opened[0]?.();
  await expect(first).rejects.toThrow('OAuth flow cancelled');
  expect(await finishClaudeSignIn('code#2')).toEqual({ accessToken: 'code#2' });
  expect(hasClaudeSignIn()).toBe(false);
});
