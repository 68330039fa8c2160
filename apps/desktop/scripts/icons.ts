import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import png2icons from 'png2icons';
import sharp from 'sharp';

/** The size of the largest image in an `.icns` file. */
const MASTER_SIZE = 1024;

/**
 * Creates the icons for Linux, Windows and macOS from an image of any size and shape. Returns the paths of the icons.
 */
export async function generateIcons(picture: string, folder: string): Promise<string[]> {
  const square = (size: number) =>
    sharp(picture).autoOrient().resize(size, size, { fit: 'contain', background: '#0000' }).png().toBuffer();
  const master = await square(MASTER_SIZE);
  const icons = {
    'icon.png': await square(512),
    'icon.ico': png2icons.createICO(master, png2icons.BICUBIC, 0, false, true),
    'icon.icns': png2icons.createICNS(master, png2icons.BICUBIC, 0),
  };
  for (const [name, bytes] of Object.entries(icons)) {
    if (!bytes) throw new Error(`Failed to make ${name}`);
    await writeFile(join(folder, name), bytes);
  }
  return Object.keys(icons).map((name) => join(folder, name));
}

/**
 * Creates the background of the macOS disk image from the SVG file in the branding folder. Returns the paths of the
 * files.
 */
export async function generateInstallerBackground(folder: string): Promise<string[]> {
  const draw = (density: number) => sharp(join(folder, 'branding', 'dmg-background.svg'), { density }).removeAlpha();
  const perMillimetre = 144 / 25.4;
  const pictures = {
    'dmg-background.png': draw(72),
    'dmg-background@2x.png': draw(144).withMetadata({ density: 144 }),
    'dmg-background.tiff': draw(144).tiff({ compression: 'lzw', xres: perMillimetre, yres: perMillimetre }),
  };
  for (const [name, picture] of Object.entries(pictures)) await picture.toFile(join(folder, name));
  return Object.keys(pictures).map((name) => join(folder, name));
}
