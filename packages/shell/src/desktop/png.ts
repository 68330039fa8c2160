import { readFileSync } from 'node:fs';
import { inflateSync } from 'node:zlib';

interface Picture {
  width: number;
  height: number;
  /** Four bytes for each pixel: red, green, blue, alpha. */
  pixels: Buffer;
}

/** Bytes per pixel, by the file's colour type: grey, RGB, palette, grey with alpha, RGB with alpha. */
const bytesOfPixel = new Map([
  [0, 1],
  [2, 3],
  [3, 1],
  [4, 2],
  [6, 4],
]);

/** Reads a PNG file. Supports only the usual format of icons: 8 bits per channel, not interlaced. */
export function readPng(file: string): Picture {
  const chunks = readChunks(readFileSync(file));
  const header = chunks.get('IHDR') ?? Buffer.alloc(13);
  const colorType = header.readUInt8(9);
  const step = bytesOfPixel.get(colorType);
  if (header.readUInt8(8) !== 8 || !step || header.readUInt8(12) !== 0) {
    throw new Error(`Not a PNG file of 8 bits a channel without interlacing: ${file}`);
  }
  const width = header.readUInt32BE(0);
  const height = header.readUInt32BE(4);
  const data = unfilter(inflateSync(chunks.get('IDAT') ?? Buffer.alloc(0)), width * step, height, step);

  const palette = chunks.get('PLTE');
  const paletteAlpha = chunks.get('tRNS');
  const pixels = Buffer.alloc(width * height * 4, 255);
  for (let from = 0, to = 0; from < data.length; from += step, to += 4) {
    const value = data[from] ?? 0;
    if (colorType === 3) {
      palette?.copy(pixels, to, value * 3, value * 3 + 3);
      pixels[to + 3] = paletteAlpha?.[value] ?? 255;
    } else if (step > 2) {
      data.copy(pixels, to, from, from + step);
    } else {
      pixels.fill(value, to, to + 3);
      if (step === 2) data.copy(pixels, to + 3, from + 1, from + 2);
    }
  }
  return { width, height, pixels };
}

/** Returns the picture, scaled down to fit into a square of `limit` pixels. */
export function shrink({ width, height, pixels }: Picture, limit: number): Picture {
  const scale = Math.min(1, limit / Math.max(width, height));
  const columns = Math.max(1, Math.round(width * scale));
  const rows = Math.max(1, Math.round(height * scale));
  const small = Buffer.alloc(columns * rows * 4);
  const edge = (index: number, count: number, length: number) => Math.floor((index * length) / count);
  for (let row = 0; row < rows; row++) {
    for (let column = 0; column < columns; column++) {
      let [red, green, blue, alpha, count] = [0, 0, 0, 0, 0];
      for (let y = edge(row, rows, height); y < edge(row + 1, rows, height); y++) {
        for (let x = edge(column, columns, width); x < edge(column + 1, columns, width); x++) {
          const [r = 0, g = 0, b = 0, a = 0] = pixels.subarray((y * width + x) * 4);
          // Weights each colour by its alpha value. Transparent pixels have a colour too, which would otherwise show at
          // the edges of the icon.
          red += r * a;
          green += g * a;
          blue += b * a;
          alpha += a;
          count++;
        }
      }
      small.set([red / alpha, green / alpha, blue / alpha, alpha / count], (row * columns + column) * 4);
    }
  }
  return { width: columns, height: rows, pixels: small };
}

/** Returns the file's chunks by name. Joins chunks of the same name. */
function readChunks(file: Buffer): Map<string, Buffer> {
  const chunks = new Map<string, Buffer>();
  for (let at = 8; at + 12 <= file.length;) {
    const length = file.readUInt32BE(at);
    const name = file.toString('latin1', at + 4, at + 8);
    const content = file.subarray(at + 8, at + 8 + length);
    chunks.set(name, Buffer.concat([chunks.get(name) ?? Buffer.alloc(0), content]));
    at += length + 12;
  }
  return chunks;
}

/**
 * Undoes PNG's filters. Each row begins with the number of its filter. Its other bytes are differences to neighbouring
 * bytes.
 */
function unfilter(filtered: Buffer, rowLength: number, rows: number, step: number): Buffer {
  const data = Buffer.alloc(rowLength * rows);
  for (let row = 0; row < rows; row++) {
    const filter = filtered[row * (rowLength + 1)] ?? 0;
    for (let column = 0; column < rowLength; column++) {
      const at = row * rowLength + column;
      const left = column < step ? 0 : (data[at - step] ?? 0);
      const up = data[at - rowLength] ?? 0;
      const upLeft = column < step ? 0 : (data[at - rowLength - step] ?? 0);
      data[at] = (filtered[row + at + 1] ?? 0) + predict(filter, left, up, upLeft);
    }
  }
  return data;
}

function predict(filter: number, left: number, up: number, upLeft: number): number {
  if (filter === 0) return 0;
  if (filter === 1) return left;
  if (filter === 2) return up;
  if (filter === 3) return (left + up) >> 1;
  // PNG's Paeth filter predicts the neighbour whose value is closest to left + up - upLeft.
  const toLeft = Math.abs(up - upLeft);
  const toUp = Math.abs(left - upLeft);
  const toUpLeft = Math.abs(left + up - 2 * upLeft);
  if (toLeft <= toUp && toLeft <= toUpLeft) return left;
  return toUp <= toUpLeft ? up : upLeft;
}
