import { spawn, spawnSync, type SpawnOptions } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { createReadStream, existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { basename, dirname } from 'node:path';
import { create } from 'tar';
import type { Release } from '../../src/main/updates/release.ts';

/** Ends the command with this text and status 1: the person can do something about it. */
export class Refusal extends Error {}

export type Environment = Partial<Record<string, string>>;

/** One run of the release command, as a platform's wrapper gets it. */
export interface Job {
  release: Release;
  /** The release itself, finished. */
  staged: string;
  /** Is removed at the end. */
  scratch: string;
  /** gzip's level. */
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

/** With the folders around it. */
export async function put(file: string, content: string, mode = 0o644): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content, { mode });
}

export async function hashFile(file: string, algorithm: string, encoding: 'hex' | 'base64'): Promise<string> {
  const hash = createHash(algorithm);
  for await (const chunk of createReadStream(file)) hash.update(chunk);
  return hash.digest(encoding);
}

/** A .tar.gz that holds the folder under its own name. */
export async function packFolder(folder: string, file: string, level: number): Promise<void> {
  await create({ file, cwd: dirname(folder), gzip: { level }, portable: true }, [basename(folder)]);
}

export function shellWord(text: string): string {
  return `'${text.replaceAll("'", String.raw`'\''`)}'`;
}
