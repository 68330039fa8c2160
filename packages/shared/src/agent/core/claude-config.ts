import { copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { ensureLegacyConfigDir } from '../../directories/index.ts';
import { atomicWriteFileSync, createLogger, safeJsonParse, stripBom } from '../../utils/index.ts';

const log = createLogger('agent');

// The Claude runtime does not start when this file is damaged. It belongs to the user's own command-line tool, which has
// its settings there and may be writing it at any moment.

const CLAUDE_CONFIG = '.claude.json';
const CONFIG_OR_BACKUP = /^\.claude\.json(?:\.(?:backup|corrupted)\b.*)?$/;

let check: Promise<void> | undefined;

/** Makes sure that the runtime can read its configuration file. Looks once, and never fails. */
export function ensureClaudeConfig(): Promise<void> {
  check ??= repairConfig(homedir()).catch((error) => {
    // The runtime will say what is wrong.
    log.error(`Could not check ~/${CLAUDE_CONFIG}:`, error);
  });
  return check;
}

/** The next call of `ensureClaudeConfig` looks again. For a failure that points to the file. */
export function resetClaudeConfigCheck(): void {
  check = undefined;
}

async function repairConfig(home: string): Promise<void> {
  const file = join(home, CLAUDE_CONFIG);
  if (!existsSync(file)) return writeFileSync(file, '{}', { mode: 0o600, flag: 'wx' });

  if (!isJson(readFileSync(file, 'utf8'))) await sleep(200);
  const text = readFileSync(file, 'utf8');
  if (isJson(text)) {
    // The runtime takes a byte-order mark for damage.
    if (text !== stripBom(text)) atomicWriteFileSync(file, stripBom(text));
    return;
  }
  const folder = saveCopies(home);
  atomicWriteFileSync(file, '{}');
  log.error(`~/${CLAUDE_CONFIG} was damaged, and begins anew. The old one and its backups are in ${folder}`);
}

/** The backups too: the tool soon replaces them with copies of the new file. */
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
