/*
 * Requests thumbnails by address, as a page does, and checks when the cache is used and which
 * status a failed request gets.
 */
import { utimesSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { serveThumbnail } from './pictures.ts';

/**
 * The encoding matters for names such as `写真 #1.PNG`: a bare `#` would end the path of the
 * address.
 */
const ask = (path: string) => serveThumbnail(`thumbnail://thumb/${encodeURIComponent(path)}`);

test('a thumbnail is made once, and again when its file has changed', async () => {
  const file = join(homedir(), '写真 #1.PNG');
  const draw = async (background: string, time: number) => {
    await sharp({ create: { width: 300, height: 100, channels: 3, background } })
      .png()
      .toFile(file);
    // The cache compares only this time. So the blue picture with time 1 still gets the red
    // thumbnail, and time 2 gives a new one.
    utimesSync(file, time, time);
    return (await ask(file)).body;
  };
  const red = await draw('red', 1);
  expect(await sharp(red).metadata()).toMatchObject({ format: 'png', width: 64, height: 64 });
  expect(await draw('blue', 1)).toEqual(red);
  expect(await draw('blue', 2)).not.toEqual(red);
});

test('a request without a thumbnail gets an error status', async () => {
  for (const name of ['damaged.png', 'a.txt']) writeFileSync(join(homedir(), name), 'words');
  // In order: a relative path, a file that cannot be decoded, an unsupported extension and a
  // missing file. The last request has a broken percent code, so decoding it throws.
  const paths = ['a.png', ...['damaged.png', 'a.txt', 'missing.png'].map((name) => join(homedir(), name))];
  const replies = await Promise.all([...paths.map(ask), serveThumbnail('thumbnail://thumb/%E0%A4%A')]);
  expect(replies).toEqual([400, 404, 404, 404, 500].map((status) => ({ status })));
});
