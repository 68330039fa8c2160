import { existsSync, rmSync } from 'node:fs';
import { mkdir, mkdtemp, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { PRODUCT_NAME } from '@zorva-agent/shared/branding';
import { getAppVersion } from '@zorva-agent/shared/version';
import { formatManifest, manifestName } from '../../src/main/updates/manifest.ts';
import type { Release } from '../../src/main/updates/release.ts';
import { NODE_VERSION } from './node.ts';
import type { Options } from './options.ts';
import { installScript } from './shell-scripts.ts';
import { describeArchive, readSigning } from './signing.ts';
import { stageRelease } from './stage.ts';
import { type Environment, hasTool, type Job, packFolder, put, Refusal } from './steps.ts';
import { openStore } from './upload.ts';

const PREFIX = PRODUCT_NAME.replaceAll(' ', '-');

/** Builds, packs, signs and uploads the release for one platform and processor. */
export async function makeRelease(options: Options, env: Environment, stage = stageRelease): Promise<void> {
  process.umask(0o022); // Everybody must be able to read the packed files.
  const { platform, arch } = options;
  const { kind, extension } = platform.artefact;
  const { feed, privateKey } = readSigning(env);
  platform.check?.(env);
  if (platform.tool && !hasTool(platform.tool.program)) {
    throw new Refusal(`ERROR: ${platform.tool.program} not found. Install ${platform.tool.advice}.`);
  }
  console.log(`=== Building ${PRODUCT_NAME}: ${kind} (${arch}) ===`);
  if (options.upload) console.log('Will upload to S3 after build');

  const release: Release = { version: getAppVersion(), platform: platform.id, arch, node: NODE_VERSION, feed };
  const name = `${PREFIX}-${release.version}-${platform.id}-${arch}`;
  const output = resolve(env.TOLVAN_RELEASE_DIR || 'apps/desktop/release');
  const archive = join(output, `${name}.tar.gz`);
  const wrapped = join(output, name + extension);
  await clean(output, release);

  await withScratch(output, async (scratch) => {
    const compression = Number(env.TOLVAN_RELEASE_COMPRESSION || 6);
    const job: Job = { release, staged: join(scratch, name), scratch, compression, env };
    await stage(job.staged, release, platform, env);
    console.log('Packing...');
    await Promise.all([platform.wrap(job, wrapped), packFolder(job.staged, archive, compression)]);
  });
  await report(output, { [kind]: wrapped, Archive: archive });

  console.log(`Creating manifest.json (version: ${release.version})...`);
  const manifest = await describeArchive(archive, release);
  const manifestFile = join(output, manifestName(release));
  await put(manifestFile, formatManifest(manifest, privateKey));
  if (!privateKey)
    console.log('It is not signed: without TOLVAN_UPDATE_PRIVATE_KEY_FILE no installation updates to it.');
  if (!options.upload) return;

  console.log('\n=== Uploading to S3 ===');
  const store = openStore(env);
  if (options.latest && !privateKey) throw new Refusal('ERROR: --latest needs TOLVAN_UPDATE_PRIVATE_KEY_FILE');
  await store.upload(archive);
  await store.upload(wrapped);
  if (options.script) {
    const script = join(output, `install-app-${platform.id}-${arch}.sh`);
    await put(script, installScript(feed?.url ?? store.address, manifest), 0o755);
    await store.upload(script);
  }
  // Uploads the manifest last, so that nobody reads a manifest before the file that it names has been uploaded.
  await store.upload(manifestFile, `${name}.json`);
  if (options.latest) await store.upload(manifestFile);
  console.log('\n=== Upload Complete ===');
}

/**
 * Deletes the files of earlier releases for this platform and processor. Keeps all other files, because the folder may
 * contain releases for other platforms, and may be served directly as the update feed.
 */
async function clean(output: string, { platform, arch }: Release): Promise<void> {
  console.log('Cleaning previous builds...');
  await mkdir(output, { recursive: true });
  const isOurs = new RegExp(`^(${PREFIX}-[\\d.]+|manifest|install-app)-${platform}-${arch}\\.`);
  for (const name of await readdir(output)) if (isOurs.test(name)) await rm(join(output, name));
}

/**
 * Runs `work` with a temporary folder. Removes the folder even if the command is interrupted, but not if it is killed.
 */
async function withScratch(parent: string, work: (scratch: string) => Promise<void>): Promise<void> {
  const scratch = await mkdtemp(join(parent, '.building-'));
  const remove = () => rmSync(scratch, { recursive: true, force: true, maxRetries: 3 });
  const interrupt = () => process.exit(1);
  process.once('exit', remove).once('SIGINT', interrupt).once('SIGTERM', interrupt);
  try {
    await work(scratch);
  } finally {
    process.off('exit', remove).off('SIGINT', interrupt).off('SIGTERM', interrupt);
    remove();
  }
}

async function report(output: string, artefacts: Record<string, string>): Promise<void> {
  for (const [kind, file] of Object.entries(artefacts)) {
    if (existsSync(file)) continue;
    const listing = ['Contents of release directory:', ...(await readdir(output))];
    throw new Refusal([`ERROR: Expected ${kind} not found at ${file}`, ...listing].join('\n'));
  }
  console.log('\n=== Build Complete ===');
  for (const [kind, file] of Object.entries(artefacts)) {
    console.log(`${kind}: ${file}\nSize: ${((await stat(file)).size / 1024 / 1024).toFixed(2)} MB`);
  }
}
