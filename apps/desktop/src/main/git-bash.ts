import { execFile } from 'node:child_process';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { clearGitBashPath, getGitBashPath, setGitBashPath } from '@zorva-agent/shared/config';
import { createLogger } from '@zorva-agent/shared/utils';
import type { GitBashStatus } from '../shared/records.ts';

// On Windows, the Claude runtime needs the shell that comes with Git. It finds the shell through an environment
// variable, which this module sets.

const log = createLogger('main');

type GitBashValidation = { valid: true; path: string } | { valid: false; error: string };

export function isGitBashExecutablePath(path: string): boolean {
  return /(^|[/\\])bash\.exe$/i.test(path.trim());
}

export async function validateGitBashPath(given: string): Promise<GitBashValidation> {
  const path = given.trim();
  if (!isGitBashExecutablePath(path)) return { valid: false, error: 'Path must point to bash.exe' };
  const entry = await stat(path).catch(() => null);
  if (!entry) return { valid: false, error: 'File does not exist at the specified path' };
  return entry.isFile() ? { valid: true, path } : { valid: false, error: 'Path must point to a file' };
}

export async function isUsableGitBashPath(path: string): Promise<boolean> {
  return (await validateGitBashPath(path)).valid;
}

/** Uses this path for all agents that start from now on, and stores it for the next start of the application. */
export function acceptGitBashPath(path: string): void {
  process.env.CLAUDE_CODE_GIT_BASH_PATH = path;
  setGitBashPath(path);
}

/**
 * Tells the Claude runtime the stored path of Git Bash, by setting the environment variable. Returns the path, or null
 * if there is none. Deletes a stored path that cannot be used any more. Call this before the first agent starts.
 */
export async function restoreGitBashPath(platform = process.platform): Promise<string | null> {
  const stored = platform === 'win32' ? getGitBashPath() : undefined;
  if (!stored) return null;
  if (await isUsableGitBashPath(stored)) return (process.env.CLAUDE_CODE_GIT_BASH_PATH = stored.trim());
  clearGitBashPath();
  delete process.env.CLAUDE_CODE_GIT_BASH_PATH;
  log.warn(`Cleared invalid persisted Git Bash path: ${stored}`);
  return null;
}

export async function checkGitBash(platform = process.platform): Promise<GitBashStatus> {
  if (platform !== 'win32') return { found: true, path: null, platform: platform === 'darwin' ? 'darwin' : 'linux' };
  const stored = await restoreGitBashPath(platform);
  if (stored) return { found: true, path: stored, platform };
  const path = await findGitBash();
  if (path) acceptGitBashPath(path);
  else delete process.env.CLAUDE_CODE_GIT_BASH_PATH;
  return { found: path !== null, path, platform };
}

async function findGitBash(): Promise<string | null> {
  const { LOCALAPPDATA, PROGRAMFILES } = process.env;
  const folders = [
    'C:\\Program Files',
    'C:\\Program Files (x86)',
    LOCALAPPDATA && join(LOCALAPPDATA, 'Programs'),
    PROGRAMFILES,
  ];
  for (const folder of folders) {
    const path = folder && join(folder, 'Git', 'bin', 'bash.exe');
    if (path && (await isUsableGitBashPath(path))) return path;
  }
  // `where` fails if it finds no such program.
  const listed = await promisify(execFile)('where', ['bash'], { timeout: 5000, windowsHide: true }).catch(() => null);
  const first = listed?.stdout.split('\n')[0]?.trim() ?? '';
  return /git/i.test(first) && (await isUsableGitBashPath(first)) ? first : null;
}
