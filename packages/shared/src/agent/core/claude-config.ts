import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { atomicWriteFileSync, createLogger, safeJsonParse, stripBom } from '../../utils/index.ts';

const log = createLogger('agent');

// The Claude runtime does not start when this file is damaged. The file belongs to the user's own command-line tool,
// which stores its settings there and can write it at any moment.

const CLAUDE_CONFIG = '.claude.json';
const CONFIG_OR_BACKUP = /^\.claude\.json(?:\.(?:backup|corrupted)\b.*)?$/;

let check: Promise<void> | undefined;

/** Makes sure that the runtime can read its configuration file. Checks it only once, and never throws. */
export function ensureClaudeConfig(): Promise<void> {
  check ??= repairConfig(homedir()).catch((error) => {
    // The start continues, because the runtime reports the same fault itself.
    log.error(`Could not check ~/${CLAUDE_CONFIG}:`, error);
  });
  return check;
}

/**
 * Makes the next call of `ensureClaudeConfig` check the file again. Called after a failure that this file can have
 * caused.
 */
export function resetClaudeConfigCheck(): void {
  check = undefined;
}

async function repairConfig(home: string): Promise<void> {
  const file = join(home, CLAUDE_CONFIG);
  if (!existsSync(file)) return writeFileSync(file, '{}', { mode: 0o600, flag: 'wx' });

  if (!isJson(readFileSync(file, 'utf8'))) await sleep(200);
  const text = readFileSync(file, 'utf8');
  if (isJson(text)) {
    // Removes a byte-order mark, because the runtime would treat the file as damaged.
    if (text !== stripBom(text)) atomicWriteFileSync(file, stripBom(text));
    return;
  }
  const folder = saveCopies(home);
  atomicWriteFileSync(file, '{}');
  log.error(`~/${CLAUDE_CONFIG} was damaged, and begins anew. The old one and its backups are in ${folder}`);
}

/**
 * Copies the damaged file and its backups to a folder of the application, so that the user can restore the settings.
 * The user's command-line tool soon replaces its own backups with copies of the new file.
 */
function saveCopies(home: string): string {
  const folder = join(ensureLegacyConfigDir(), 'claude-config-saved', String(Date.now()));
  mkdirSync(folder, { recursive: true });
  for (const name of readdirSync(home)) {
    if (CONFIG_OR_BACKUP.test(name)) copyFileSync(join(home, name), join(folder, name));
  }
  return folder;
}

function isJson(text: string): boolean {
  try {
    safeJsonParse(text);
    return true;
  } catch {
    return false;
  }
}
