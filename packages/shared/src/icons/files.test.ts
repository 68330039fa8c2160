import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { downloadIcon } from './files.ts';

let server: Server;
let address: string;
let folder: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost');
    const type = url.searchParams.get('type');
    response.writeHead(Number(url.searchParams.get('status') ?? 200), type ? { 'content-type': type } : {});
    response.end(Buffer.alloc(Number(url.searchParams.get('size') ?? 3), 'x'));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const bound = server.address();
  address = typeof bound === 'object' && bound ? `http://127.0.0.1:${bound.port}` : '';
});
afterAll(() => server.close());

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'icons-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

test.each([
  ['the type that the server names', '/a.gif?type=image/png;charset=x', 'icon.png'],
  ['else the address', '/a.JPEG?type=application/octet-stream', 'icon.jpg'],
  ['else SVG', '/a', 'icon.svg'],
])('the extension is of %s', async (_, path, name) => {
  expect(await downloadIcon(folder, address + path)).toBe(join(folder, name));
  expect(readFileSync(join(folder, name), 'utf8')).toBe('xxx');
});

test.each([
  ['a missing image', () => `${address}/a.png?status=404`],
  ['an endless image', () => `${address}/a.png?size=${6 * 1024 * 1024}`],
  ['a server that is not there', () => 'http://127.0.0.1:1/a.png'],
  ['no address', () => 'https://'],
])('%s gives null and no file', async (_, url) => {
  expect(await downloadIcon(folder, url())).toBeNull();
  expect(readdirSync(folder)).toEqual([]);
});
