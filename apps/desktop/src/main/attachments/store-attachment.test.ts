/*
 * Stores attachments in real folders under the home directory and reads the results back through
 * the paths that `storeAttachment` returns. Nearly all cases take a new workspace, so what is
 * found there comes from that one call. The successful cases compare names, bytes and picture
 * sizes, and the failing ones expect an empty workspace. The program that reads documents is
 * replaced for the whole file while it loads, before a test runs.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { basename, join } from 'node:path';
import type { FileAttachment } from '@zorva-agent/core';
import { readFileAttachment } from '@zorva-agent/shared/attachments';
import { setToolProgramFolder } from '@zorva-agent/shared/mcp';
import sharp from 'sharp';
import { expect, test } from 'vitest';
import { sanitizeFilename } from './file-names.ts';
import { storeAttachment } from './store-attachment.ts';

const newWorkspace = () => mkdtempSync(join(homedir(), 'workspace-'));
const picture = (width: number, height: number) => sharp({ create: { width, height, channels: 3, background: 'red' } });

/**
 * `fields` comes last, so a case can contradict the bytes, for example with a wrong `size` or
 * without `base64`.
 */
function attachmentOf(bytes: Buffer, fields: Partial<FileAttachment> = {}): FileAttachment {
  const base64 = bytes.toString('base64');
  return { type: 'image', path: 'a.png', name: 'a.png', mimeType: 'image/png', size: bytes.length, base64, ...fields };
}

// Separators become underscores, two dots in a row become one, and dots and spaces at the ends go.
// In the second row, `?` and the zero character after it leave a single underscore.
test.each([
  ['../../etc/passwd', '_._etc_passwd'],
  ['a:b?\u0000.txt', 'a_b_.txt'],
  ['\u3000.hidden. ', 'hidden'],
  ['....', 'unnamed'],
])('the name %j is stored as %j', (name, safe) => expect(sanitizeFilename(name)).toBe(safe));

// 見 takes 3 bytes in UTF-8, so the first name would need 36 + 1 + 240 + 4 = 281 bytes with its id.
// The leading `a` puts the emoji at odd offsets, so a cut at an even one would split a surrogate
// pair, which the pattern with the `u` flag does not match.
test.each(['見'.repeat(80), `a${'😀'.repeat(150)}`])('a long name is cut, and keeps its extension', async (stem) => {
  const name = `${stem}.txt`;
  const { storedPath } = await storeAttachment(newWorkspace(), 'one', {
    type: 'text',
    path: name,
    name,
    mimeType: '',
    size: 1,
    text: 'x',
  });
  expect(basename(storedPath)).toMatch(/^[\da-f-]{36}_(見+|a😀+)\.txt$/u);
  // The suffix is added because a copy in UTF-8 is stored under the same name plus `.txt`, and
  // that name has to fit too.
  expect(Buffer.byteLength(`${basename(storedPath)}.txt`)).toBeLessThanOrEqual(255);
  expect(readFileSync(storedPath, 'utf8')).toBe('x');
});

test.each([
  ['a table longer than what is read of a text', 'sales.csv', Buffer.from('1,東京\n'.repeat(30_000))],
  ['an archive', 'photos.zip', Buffer.from([0x50, 0x4b, 0x03, 0x04, 0xff, 0x80, 0x00, 0xfe])],
  ['a table in Shift_JIS, with a copy in UTF-8', 'sales.csv', Buffer.from('93fa95742c8be08a7a', 'hex'), '日付,金額'],
])('a chosen file is stored byte for byte: %s', async (_, name, bytes, copy?: string) => {
  const path = join(homedir(), name);
  writeFileSync(path, bytes);
  const attachment = readFileAttachment(path);
  if (!attachment) throw new Error(`${name} was not read`);
  const { storedPath, markdownPath } = await storeAttachment(newWorkspace(), 'one', attachment);
  expect(readFileSync(storedPath).equals(bytes)).toBe(true);
  // Without a copy, both sides are undefined. This covers the rows that have no fourth value.
  expect(markdownPath && readFileSync(markdownPath, 'utf8')).toBe(copy);
});

// The first row shrinks to 1568 / 4000, so 3000 becomes 1176. The long strip keeps a width of
// 8000, and its height of 266.67 is cut to 266. In the third row the height would be 0.22, but a
// picture needs at least one pixel.
test.each([
  [4000, 3000, 1568, 1176],
  [9000, 300, 8000, 266],
  [7000, 1, 1568, 1],
  [1568, 1000, 1568, 1000],
])('a picture of %i × %i is stored as %i × %i', async (givenWidth, givenHeight, width, height) => {
  const bytes = await picture(givenWidth, givenHeight).png().toBuffer();
  const stored = await storeAttachment(newWorkspace(), 'one', attachmentOf(bytes));
  expect(await sharp(stored.storedPath).metadata()).toMatchObject({ format: 'png', width, height });
  // The size has to be that of the stored file, which differs from the given one after resizing.
  expect(stored).toMatchObject({ wasResized: width !== givenWidth, size: readFileSync(stored.storedPath).length });
  expect((await sharp(stored.thumbnailPath).metadata()).width).toBe(200);
});

test('a kind of picture that cannot be decoded here is stored as it is, without a preview', async () => {
  const stored = await storeAttachment(
    newWorkspace(),
    'one',
    attachmentOf(Buffer.from('BM…'), { mimeType: 'image/bmp' }),
  );
  expect([readFileSync(stored.storedPath, 'utf8'), stored.thumbnailPath]).toEqual(['BM…', undefined]);
});

// Stands for the program that reads documents. It runs out of memory, as with a document that unpacks to gigabytes.
const programs = mkdtempSync(join(homedir(), 'programs-'));
/**
 * Any other input ends with a message and exit code 1. The two office cases below thus cover a
 * reader that reports an error and one that dies without a message.
 */
const reader = `require('fs').readFileSync(0, 'utf8') === 'gigabytes' && process.abort(); console.error('Damaged'); process.exit(1)`;
writeFileSync(join(programs, 'office-reader.js'), reader);
setToolProgramFolder(programs);

const whole = await picture(900, 900).jpeg().toBuffer();

// Each error is matched as a part of the message. The difference of 101 bytes is the smallest that
// exceeds the tolerance of 100. The half picture states its own reduced length, so it passes the
// size check and fails only when it is decoded.
test.each<[string, FileAttachment, string?]>([
  ['Cannot attach empty file', attachmentOf(Buffer.alloc(0))],
  ['path traversal', attachmentOf(whole), '../one'],
  ['size mismatch', attachmentOf(whole, { size: whole.length + 101 })],
  ['no content', attachmentOf(whole, { base64: undefined })],
  ['Image too large (6.0MB)', attachmentOf(Buffer.alloc(6 * 1024 * 1024))],
  ['画像が壊れている', attachmentOf(whole.subarray(0, whole.length / 2), { mimeType: 'image/jpeg' })],
  ['Failed to convert "a.docx" to readable format: Damaged', attachmentOf(whole, { type: 'office', name: 'a.docx' })],
  ['文書が大きすぎる', attachmentOf(Buffer.from('gigabytes'), { type: 'office', name: 'a.docx' })],
])('nothing is stored after: %s', async (error, attachment, sessionId = 'one') => {
  const workspace = newWorkspace();
  await expect(storeAttachment(workspace, sessionId, attachment)).rejects.toThrow(error);
  // Not even the session's folder may exist, because `storeAttachment` creates it after the
  // content has been read and converted.
  expect(readdirSync(workspace)).toEqual([]);
});
