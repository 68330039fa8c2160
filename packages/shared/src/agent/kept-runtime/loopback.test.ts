/*
 * Checks over real HTTP which requests a Loopback answers, and with what status and body.
 */
import { afterAll, expect, test } from 'vitest';
import { Loopback } from './loopback.ts';

const loopback = new Loopback();
// Must come before serve(), which writes the port into the URL; until the server listens, the port
// is 0.
await loopback.start();
const { url, token } = loopback.serve('/call-llm', async (body) => ({ got: body }));
afterAll(() => loopback.dispose());

// The other token has the right length, so the byte comparison itself has to refuse it.
test.each([
  ['the token', '', token, '1', 200, '{"got":1}'],
  ['no token', '', '', '1', 404, ''],
  ['another token', '', 'x'.repeat(token.length), '1', 404, ''],
  ['another path', '/', token, '1', 404, ''],
  ['no JSON', '', token, '{', 400, ''],
])('a request with %s', async (_, rest, given, body, status, answer) => {
  const response = await fetch(url + rest, { method: 'POST', headers: { authorization: `Bearer ${given}` }, body });
  expect([response.status, await response.text()]).toEqual([status, answer]);
});
