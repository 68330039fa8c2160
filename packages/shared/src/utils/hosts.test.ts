import { expect, test } from 'vitest';
import { completeAddress } from './hosts.ts';

test.each([
  ['localhost:4010', 'http://localhost:4010'],
  ['127.0.0.1:4010/v1', 'http://127.0.0.1:4010/v1'],
  ['[::1]:4010', 'http://[::1]:4010'],
  ['api.example.com', 'https://api.example.com'],
  ['127.0.0.1.example.com', 'https://127.0.0.1.example.com'],
  ['http://api.example.com', 'http://api.example.com'],
  ['ftp://localhost', 'ftp://localhost'],
  ['', ''],
])('"%s" is completed to "%s"', (typed, address) => expect(completeAddress(typed)).toBe(address));
