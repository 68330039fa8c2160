import { join } from 'node:path';
import * as z from 'zod';
import { CONFIG_DIR } from '../directories/index.ts';
import { readJsonFileSync, writeJsonFileSync } from '../utils/index.ts';
import { ensureConfigDir } from './config-dir.ts';

// The unsent texts of the message fields, by session id.

type Drafts = Record<string, string>;

const getDraftsPath = () => join(CONFIG_DIR, 'drafts.json');

/** Ignores entries that are not texts, because people edit the file by hand. */
const schema = z.looseObject({
  drafts: z
    .record(z.string(), z.unknown())
    .transform((drafts): Drafts => {
      const texts = Object.entries(drafts).flatMap(([id, text]) => (typeof text === 'string' ? [[id, text]] : []));
      return Object.fromEntries(texts);
    })
    .catch({}),
});

export function getAllSessionDrafts(): Drafts {
  return readFile().drafts;
}

export function getSessionDraft(sessionId: string): string | null {
  return getAllSessionDrafts()[sessionId] ?? null;
}

/** An empty text removes the draft. */
export function setSessionDraft(sessionId: string, text: string): void {
  const file = readFile();
  const { [sessionId]: _, ...others } = file.drafts;
  const drafts = text ? { ...others, [sessionId]: text } : others;
  ensureConfigDir();
  writeJsonFileSync(getDraftsPath(), { ...file, drafts, updatedAt: Date.now() }, { readOld: readDrafts });
}

export function deleteSessionDraft(sessionId: string): void {
  setSessionDraft(sessionId, '');
}

function readDrafts(file: string): z.infer<typeof schema> {
  return schema.parse(readJsonFileSync(file));
}

function readFile(): z.infer<typeof schema> {
  try {
    return readDrafts(getDraftsPath());
  } catch {
    // The file is missing or damaged. The next change writes a new one.
    return { drafts: {} };
  }
}
