import { readdirSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as z from 'zod';

// The Claude runtime stores a conversation in a folder named after the one it works in, and looks for it only there. When it
// is given the file instead, it goes on with that conversation in a new file, under the same id.

const CONVERSATION_ID = z.uuid();

/** The file in which the conversation went on last. */
export function findStoredConversation(id: string): string | undefined {
  if (!CONVERSATION_ID.safeParse(id).success) return undefined;
  return foldersIn(join(runtimeHome(), 'projects'))
    .map((folder) => join(folder, `${id}.jsonl`))
    .map((path) => ({ path, changedAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .filter(({ changedAt }) => changedAt > 0)
    .toSorted((a, b) => b.changedAt - a.changedAt)[0]?.path;
}

/**
 * Deletes what the Claude runtime has stored of a conversation: the text, and what belongs to it, such as older versions of
 * files. Other runtimes store nothing there.
 */
export function deleteStoredConversation(id: string): void {
  if (!CONVERSATION_ID.safeParse(id).success) return; // It comes from a file that anybody can edit.
  const home = runtimeHome();
  for (const folder of [...foldersIn(home), ...foldersIn(join(home, 'projects'))]) {
    for (const name of [id, `${id}.jsonl`]) rmSync(join(folder, name), { recursive: true, force: true });
  }
}

function runtimeHome(): string {
  return process.env.CLAUDE_CONFIG_DIR || join(homedir(), '.claude');
}

function foldersIn(folder: string): string[] {
  try {
    const entries = readdirSync(folder, { withFileTypes: true });
    return entries.filter((entry) => entry.isDirectory()).map(({ name }) => join(folder, name));
  } catch {
    return []; // The runtime has never run.
  }
}
