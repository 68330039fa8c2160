import { readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import * as z from 'zod';
import { parseFields } from '../interceptor/fields.ts';

// The Claude runtime stores a conversation in a folder that is named after the working folder, and looks for an id only
// there. If the working folder has changed, it would not find the conversation. So it gets the path of the
// conversation's file instead of the id, and continues the conversation in a new file with the same id.

const CONVERSATION_ID = z.uuid();
const MESSAGE = z.object({ type: z.enum(['user', 'assistant']), uuid: z.string(), isSidechain: z.literal(false) });

/**
 * Returns the most recent file of the conversation. Each new file begins with the messages of the one before. So the most
 * recent file contains the last message of all others. The times of the files do not show this if the clock was changed.
 */
export function findStoredConversation(id: string): string | undefined {
  if (!CONVERSATION_ID.safeParse(id).success) return undefined;
  const paths = foldersIn(join(runtimeHome(), 'projects'))
    .map((folder) => join(folder, `${id}.jsonl`))
    .map((path) => ({ path, changedAt: statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0 }))
    .filter(({ changedAt }) => changedAt > 0)
    .toSorted((a, b) => b.changedAt - a.changedAt)
    .map(({ path }) => path);
  if (paths.length < 2) return paths[0];
  const contents = paths.map((path) => readFileSync(path));
  const lastIds = contents.map(findLastMessageId);
  return paths[contents.findIndex((content) => lastIds.every((lastId) => content.includes(lastId)))] ?? paths[0];
}

function findLastMessageId(content: Buffer): string {
  for (let end = content.length, start; end > 0; end = start) {
    start = content.lastIndexOf('\n', end - 1);
    // The last line is incomplete if the runtime was killed while it wrote it.
    const message = MESSAGE.safeParse(parseFields(content.toString('utf8', start + 1, end)));
    if (message.success) return message.data.uuid;
  }
  return '';
}

/**
 * Deletes everything that the Claude runtime has stored for a conversation: its text, and data such as older versions
 * of files. The other runtimes store nothing in this folder.
 */
export function deleteStoredConversation(id: string): void {
  if (!CONVERSATION_ID.safeParse(id).success) return; // the id comes from a file that anybody can edit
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
    return []; // the runtime has never run
  }
}
