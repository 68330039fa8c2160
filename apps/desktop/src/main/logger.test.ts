import { readFileSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { formatRecord, LogFile } from './logger.ts';

test('a record keeps its values and loses its secrets', () => {
  const values = [
    'Refused sk-ant-abc, gho_0123456789abcdefABCDEF',
    { count: 1, key: 'sk-ant-def' },
    new Error('No sk-ant-ghi'),
  ];
  const { line, json } = formatRecord({ level: 'warn', scope: 'main', values }, new Date(0));
  expect(line).toMatch(/^1970-01-01T00:00:00.000Z WARN {2}\[main\] Refused \[REDACTED\], \[REDACTED\] \{"count":1,/);
  expect(JSON.parse(json)).toEqual({
    timestamp: '1970-01-01T00:00:00.000Z',
    level: 'warn',
    scope: 'main',
    message: [
      'Refused [REDACTED], [REDACTED]',
      { count: 1, key: '[REDACTED]' },
      expect.stringContaining('No [REDACTED]'),
    ],
  });
});

test('a full file is renamed, also by the next start, and nobody else can read it', () => {
  const path = join(homedir(), 'logs', 'main.log');
  for (const line of ['one', 'two', 'three', 'four', 'five']) new LogFile(path, 11).append(line);
  expect(readFileSync(path, 'utf8')).toBe('five\n');
  expect(readFileSync(join(homedir(), 'logs', 'main.old.log'), 'utf8')).toBe('three\nfour\n');
  expect(statSync(path).mode & 0o777).toBe(0o600);
});
