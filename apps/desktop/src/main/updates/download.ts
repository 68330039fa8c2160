import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { mkdir, open, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGunzip } from 'node:zlib';
import { explainReason } from '@zorva-agent/core/utils';
import { networkReasonOf } from '@zorva-agent/shared/auth';
import { readBody } from '@zorva-agent/shared/utils';
import { fileAddress, type Manifest, manifestName, parseManifest } from './manifest.ts';
import { type Feed, isForThisMachine, readRelease } from './release.ts';
import type { Versions } from './versions.ts';

const MANIFEST_LIMIT = 64 * 1024;
const MANIFEST_WAIT_MS = 30_000;
/**
 * The name of a file in each unpacked update. The file contains the checksum of the archive from which the update was
 * unpacked.
 */
const ORIGIN_FILE = 'archive.sha256';

export async function fetchManifest({ url, publicKey }: Feed): Promise<Manifest> {
  const response = await get(fileAddress(url, manifestName(process)), AbortSignal.timeout(MANIFEST_WAIT_MS));
  const manifest = parseManifest((await readBody(response, MANIFEST_LIMIT)).toString(), publicKey);
  if (!isForThisMachine(manifest)) throw new Error(`このアップデートは ${manifest.platform}-${manifest.arch} 用です。`);
  return manifest;
}

/** Whether the archive that the manifest describes has already been downloaded, checked and unpacked. */
export async function isDownloaded({ version, sha256 }: Manifest, versions: Versions): Promise<boolean> {
  const folder = versions.folderOf(version);
  const origin = await readFile(join(folder, ORIGIN_FILE), 'utf8').catch(() => null);
  return origin === sha256 && readRelease(folder)?.version === version;
}

/**
 * Downloads a version and adds it to the user's folder of updates. Unpacks the archive only if its checksum is right.
 * If anything fails, adds nothing.
 */
export async function download(
  feed: Feed,
  manifest: Manifest,
  versions: Versions,
  onProgress: (percent: number) => void,
): Promise<void> {
  const scratch = await versions.makeScratch();
  const archive = join(scratch, 'archive');
  const unpacked = join(scratch, 'release');
  try {
    const response = await get(fileAddress(feed.url, manifest.file));
    await pipeline(checkedChunks(response, manifest, onProgress), createWriteStream(archive));
    await unpack(archive, unpacked);
    if (readRelease(unpacked)?.version !== manifest.version) {
      throw new Error(`アップデートにバージョン ${manifest.version} が含まれていません。`);
    }
    await writeFile(join(unpacked, ORIGIN_FILE), manifest.sha256);
    await flushFiles(unpacked);
    await versions.add(manifest.version, unpacked);
  } finally {
    // Ignores a failure, because the next start removes the folder.
    await rm(scratch, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
  }
}

async function get(url: URL, signal?: AbortSignal): Promise<Response> {
  const response = await fetch(url, { signal, headers: { 'cache-control': 'no-cache' } }).catch((cause: unknown) => {
    throw new Error(`アップデートの配信元: ${explainReason(networkReasonOf(cause))}`, { cause });
  });
  if (response.ok) return response;
  await response.body?.cancel();
  throw new Error(`アップデートの配信元がエラーを返しました（${response.status} ${url.pathname}）。`);
}

async function* checkedChunks({ body }: Response, { size, sha256 }: Manifest, onProgress: (percent: number) => void) {
  const hash = createHash('sha256');
  let received = 0;
  try {
    for await (const chunk of body ?? []) {
      received += chunk.length;
      if (received > size) break;
      hash.update(chunk);
      onProgress((received / size) * 100);
      yield chunk;
    }
  } catch (cause) {
    throw new Error(`ダウンロードの中断: ${explainReason(networkReasonOf(cause))}`, { cause });
  }
  if (received !== size || hash.digest('hex') !== sha256)
    throw new Error('ダウンロードしたアップデートが壊れています。もう一度お試しください。');
}

async function unpack(archive: string, folder: string): Promise<void> {
  const { extract } = await import('tar');
  await mkdir(folder);
  // With `strict`, a file that cannot be written is an error. By default, it would only cause a warning, and the
  // version would be incomplete.
  const files = extract({ cwd: folder, strip: 1, strict: true, preserveOwner: false });
  // Uses Node's decompression, because the one of the tar library can block the main process for a tenth of a second.
  await pipeline(createReadStream(archive), createGunzip({ chunkSize: 256 * 1024 }), files);
}

/** Waits until the files are really on the disk, so that the version is complete even after a power cut. */
async function flushFiles(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    const file = await open(join(entry.parentPath, entry.name), 'r+');
    await file.sync().finally(() => file.close());
  }
}
