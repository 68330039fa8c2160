/*
 * Makes all three icon formats from a generated picture and reads their bytes back to check size,
 * transparency and contained images.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { generateIcons } from './icons.ts';

test('a wide photograph becomes three square icons', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'icons-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const picture = join(folder, 'wide.jpg');
  await sharp({ create: { width: 300, height: 100, channels: 3, background: 'teal' } }).toFile(picture);
  const [png, ico, icns] = (await generateIcons(picture, folder)).map((file) => readFileSync(file));

  const { data, info } = await sharp(png).raw().toBuffer({ resolveWithObject: true });
  // `data[3]` is the alpha of the top left pixel. A 300 by 100 picture fills only about 171 of the
  // 512 rows, so the corner must be transparent.
  expect([info.width, info.height, data[3]]).toEqual([512, 512, 0]);
  // An ICO file stores its image count at byte 4, then entries of 16 bytes from byte 6. Each
  // starts with the width, where 0 means 256.
  const widths = Array.from({ length: ico?.readUInt16LE(4) ?? 0 }, (_, entry) => ico?.[6 + entry * 16] || 256);
  expect(widths).toEqual(expect.arrayContaining([16, 24, 32, 48, 64, 128, 256]));
  expect(icns?.toString('latin1')).toMatch(/^icns[^]*ic10/);
});
