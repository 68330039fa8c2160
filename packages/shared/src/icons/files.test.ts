/*
 * Runs the icon download against a real HTTP server on the loopback interface, with a fresh
 * temporary folder for each test. The query string of an address dictates the answer: its status,
 * its content and how much padding follows. A test builds such an address, passes it to the
 * download, and then compares the returned path and the files left in the folder. The tests share
 * the server, but not the folder.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { downloadIcon, findIconFile, needsIconDownload } from './files.ts';

let server: Server;
let address: string;
let folder: string;

beforeAll(async () => {
  server = createServer((request, response) => {
    const url = new URL(request.url ?? '', 'http://localhost');
    response.writeHead(Number(url.searchParams.get('status') ?? 200), { 'content-type': 'image/png' });
    // Latin-1 sends each character as one byte, so "\x89" arrives as the single byte 0x89. UTF-8
    // would send two bytes, and the PNG signature would not match.
    response.write(url.searchParams.get('content') ?? '<svg/>', 'latin1');
    response.end(Buffer.alloc(Number(url.searchParams.get('size') ?? 0), 'x'));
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

/**
 * The path ends in .gif and the server claims PNG, so a WebP or SVG result can come only from the
 * content.
 */
const addressOf = (content: string) => `${address}/a.gif?content=${encodeURIComponent(content)}`;

test.each([
  ['\x89PNG\r\n', 'icon.png'],
  ['RIFF\x10\0\0\0WEBPVP8', 'icon.webp'],
  ['<?xml version="1.0"?>\n<!-- <b> -->\n<!DOCTYPE svg>\n<svg xmlns="x">', 'icon.svg'],
])(
  'the content of an image decides its extension, and not the type that the server sends: %j',
  async (content, name) => {
    expect(await downloadIcon(folder, addressOf(content))).toBe(join(folder, name));
    expect(readFileSync(join(folder, name), 'latin1')).toBe(content);
  },
);

test('simultaneous requests for an icon share one download', async () => {
  let count = 0;
  const notice = () => void count++;
  server.on('request', notice);
  const files = await Promise.all([1, 2, 3].map(() => downloadIcon(folder, addressOf('<svg/>'))));
  server.off('request', notice);
  expect([new Set(files), count]).toEqual([new Set([join(folder, 'icon.svg')]), 1]);
});

test('a new address replaces a downloaded image, but not an image of the user', async () => {
  const [first, second] = [addressOf('<svg/>'), addressOf('GIF89a')];
  const needs = (icon: string) => needsIconDownload(icon, findIconFile(folder));
  expect(needs(first)).toBe(true);
  await downloadIcon(folder, first);
  expect([needs(first), needs(second), needs('🍵')]).toEqual([false, true, false]);
  // The search tries .svg before .gif, so this also proves that the old icon.svg is gone.
  expect(await downloadIcon(folder, second)).toBe(findIconFile(folder));
  // The stored digest no longer fits the file, which marks the image as the user's own although
  // the origin file is still there.
  writeFileSync(join(folder, 'icon.gif'), 'my own');
  expect(needs(first)).toBe(false);
});

test('links that came with the folder do not lead the download to other files', async () => {
  const settings = join(folder, 'shell-settings');
  writeFileSync(settings, 'own');
  symlinkSync(settings, join(folder, '.icon.origin'));
  // The target does not exist. Writing through the link would create "new", which the listing
  // below would reveal.
  symlinkSync(join(folder, 'new'), join(folder, 'icon.svg'));
  await downloadIcon(folder, addressOf('# <svg/>'));
  expect(readFileSync(settings, 'utf8')).toBe('own');
  expect(readdirSync(folder)).toEqual(['.icon.origin', 'icon.svg', 'shell-settings']);
});

test('an icon that is a link to a device does not count, because some devices never end', () => {
  symlinkSync('/dev/null', join(folder, 'icon.svg'));
  writeFileSync(join(folder, 'icon.png'), '');
  expect(findIconFile(folder)).toBe(join(folder, 'icon.png'));
});

test.each([
  ['a page', () => addressOf('<!doctype html><html><svg/></html>')],
  ['a missing image', () => `${address}/a.png?status=404`],
  ['an endless image', () => `${address}/a.png?size=${6 * 1024 * 1024}`],
  ['a server that is not there', () => 'http://127.0.0.1:1/a.png'],
  ['no address', () => 'https://'],
])('%s gives null and no file', async (_, url) => {
  // Each case fails before anything is written. For example, the 6 MiB answer exceeds the 5 MiB
  // limit while its body is read.
  expect(await downloadIcon(folder, url())).toBeNull();
  expect(readdirSync(folder)).toEqual([]);
});
