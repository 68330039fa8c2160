import { spawn, spawnSync, type SpawnOptions } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { create } from 'tar';
import type { Release } from '../../src/main/updates/release.ts';

/** An error that the person can correct. The command prints its message and ends with status 1. */
export class Refusal extends Error {}

export type Environment = Partial<Record<string, string>>;

/** The data that a platform needs to wrap a release. */
export interface Job {
  release: Release;
  /** The folder with the complete release. */
  staged: string;
  /** A temporary folder, which is removed at the end. */
  scratch: string;
  /** The compression level of gzip. */
  compression: number;
  env: Environment;
}

export function requirePath(path: string, description: string, hint?: string): string {
  if (existsSync(path)) return path;
  throw new Refusal([`ERROR: ${description} not found at ${path}`, ...(hint ? [hint] : [])].join('\n'));
}

export function hasTool(program: string): boolean {
  return !spawnSync(program, ['--version'], { stdio: 'ignore' }).error;
}

export async function run(program: string, args: string[], options: SpawnOptions = {}): Promise<void> {
  const [status] = await once(spawn(program, args, { stdio: ['ignore', 'inherit', 'inherit'], ...options }), 'exit');
  if (status !== 0) throw new Refusal(`ERROR: ${program} failed with exit code ${status}`);
}

/** Writes a file, and creates its parent folders if necessary. */
export async function put(file: string, content: string, mode = 0o644): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content, { mode });
}

export async function hashFile(file: string, algorithm: string, encoding: 'hex' | 'base64'): Promise<string> {
  const hash = createHash(algorithm);
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest(encoding);
}

/** Creates a .tar.gz archive that contains the folder itself. */
export async function packFolder(folder: string, file: string, level: number): Promise<void> {
  await create({ file, cwd: dirname(folder), gzip: { level }, portable: true }, [basename(folder)]);
}

export function shellWord(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}
