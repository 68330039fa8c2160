/*
 * Checks the PNG reader against known pixels for each supported colour type, and the scaling
 * against values worked out by hand. Pictures go through a real file because `readPng` takes a
 * path.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { readPng, shrink } from './png.ts';

const folder = mkdtempSync(join(tmpdir(), 'png-'));
afterAll(() => rmSync(folder, { recursive: true }));

// PNG files as Base64, and the pixels that another decoder reads from them.
test.each([
  [
    'colours with alpha, a row for each filter',
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAAFCAYAAABvsz2cAAAAOElEQVR42gEtANL/AIK3Du5/GlA5Ab7wfsJ2j4isAhKf3wUdpUF1A9j80p8jOzHjBFRdZWbJxF8wxPcT5YfXRVoAAAAASUVORK5CYII=',
    '82b70eee7f1a5039bef07ec2347f066ed08f5dc7512447e3404300026b6e545594a065685d64c498',
  ],
  [
    'colours',
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAIAAAD91JpzAAAAFklEQVR42mP8z8DA+J+BhZHhPycnBwAaYwMfZhOE+wAAAABJRU5ErkJggg==',
    'ff0000ff00ff00ff0000ffff090807ff',
  ],
  [
    'grey',
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAAAAABX3VL4AAAADklEQVR42mNg+M/E3gwABJkBjFw76QoAAAAASUVORK5CYII=',
    '000000ffffffffff070707ff828282ff',
  ],
  [
    'grey with alpha',
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAQAAADYv8WvAAAAEklEQVR42mNg+P+fgZmdudUJABB7AtN4Z8j8AAAAAElFTkSuQmCC',
    '000000ffffffff000707078208080883',
  ],
  [
    'palette with alpha',
    'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAMAAABFaP0WAAAACVBMVEX/AAAA/wABAgOqtXsIAAAAAnRSTlOAAE0QVXMAAAAOSURBVHjaY2BgZGBiAAAADgAE2+AyjgAAAABJRU5ErkJggg==',
    'ff00008000ff0000010203ffff000080',
  ],
])('reads %s', (_, content, pixels) => {
  const file = join(folder, 'picture.png');
  writeFileSync(file, Buffer.from(content, 'base64'));
  // Eight hex digits make one pixel, in the order red, green, blue, alpha, whatever the colour
  // type of the file.
  expect(readPng(file).pixels.toString('hex')).toBe(pixels);
});

test('names a file that it cannot read', () => {
  const file = join(folder, 'text.png');
  writeFileSync(file, 'no picture at all, but some text');
  // Text has no `IHDR` chunk, so the header falls back to zeros and fails the check for 8 bits.
  expect(() => readPng(file)).toThrow(file);
});

test('shrinks a picture without a dark edge where it turns transparent', () => {
  const [red, clear] = [
    [200, 0, 0, 255],
    [0, 0, 0, 0],
  ];
  const pixels = Buffer.from([red, red, red, clear, red, red, clear, clear].flat());
  const small = shrink({ width: 4, height: 2, pixels }, 2);
  // Each result pixel covers a block of 2 by 2. The right block has one red and three clear
  // pixels: weighted by alpha, red is 200 * 255 / 255 = 200, where a plain average would give 50.
  // Its alpha is 255 / 4 = 63.75, which the buffer stores as 63.
  expect(small).toEqual({ width: 2, height: 1, pixels: Buffer.from([200, 0, 0, 255, 200, 0, 0, 63]) });
});
