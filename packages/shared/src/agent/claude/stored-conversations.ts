import { readdirSync, rmSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as z from 'zod';

const CONVERSATION_ID = z.uuid();

/**
 * Deletes what the Claude runtime has stored of a conversation: the text, in a folder named after the one it worked in, and
 * what belongs to it, such as older versions of files. Other runtimes store nothing there.
 */
export function deleteStoredConversation(id: string): void {
  if (!CONVERSATION_ID.safeParse(id).success) return; // It comes from a file that anybody can edit.
  const home = process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
  for (const folder of [...foldersIn(home), ...foldersIn(join(home, 'projects'))]) {
    for (const name of [id, `${id}.jsonl`]) rmSync(join(folder, name), { recursive: true, force: true });
  }
}

function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  } catch {
    return []; // The runtime has never run.
  }
}
