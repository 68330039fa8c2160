import { execFileSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { toCurl } from './request-log.ts';

test('the logged command repeats the request without its keys', () => {
  const body = `{"text":"it's $HOME"}`;
  const headers = { 'X-Api-Key': 'secret', Authorization: 'Bearer secret', 'anthropic-version': '1' };
  const command = toCurl('http://127.0.0.1/v1/messages?a=1&b=2', { method: 'post', headers, body });
  const args = execFileSync('sh', ['-c', `curl() { printf '%s\\n' "$@"; }; ${command}`], { encoding: 'utf8' });
  expect(args.trim().split('\n')).toEqual([
    '-X',
    'POST',
    ...['anthropic-version: 1', 'authorization: [REDACTED]', 'x-api-key: [REDACTED]'].flatMap((line) => ['-H', line]),
    '-d',
    body,
    'http://127.0.0.1/v1/messages?a=1&b=2',
  ]);
});
