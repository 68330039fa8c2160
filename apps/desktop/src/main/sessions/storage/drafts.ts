import { readdirSync, rmdirSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import * as config from '@zorva-agent/shared/config';
import { CONFIG_DIR } from '@zorva-agent/shared/directories';
import { validateSessionId } from '@zorva-agent/shared/sessions';
import { atomicWriteFile, createLogger, ensureFolder } from '@zorva-agent/shared/utils';
import type { DraftAttachment } from '../../../shared/records.ts';

const log = createLogger('session');

const FOLDER = join(CONFIG_DIR, 'drafts');
const RETRY_MS = 5000;
const LATE_CHANGES_MS = 10_000;

/**
 * The unsent messages of all sessions. All texts are in one file. Each attachment has a file of its own in the session's
 * folder below `drafts`, because it can have many megabytes. The file is named after the attachment's id, so that the
 * files are sorted in the order in which the user attached them. A change that cannot be written stays in memory and is
 * tried again.
 */
export class Drafts {
  /** Called when a session's draft cannot be written. Not called again if further attempts fail too. */
  onFailure?: (sessionId: string, error: unknown) => void;
  /** The texts that are not on the disk yet, by session id. */
  readonly #texts = new Map<string, string>();
  /** The attachments that are not on the disk yet, by the path of their file. */
  readonly #attachments = new Map<string, DraftAttachment>();
  readonly #failing = new Set<string>();
  /** Sessions that were deleted a moment ago. A window may still send a change of their drafts. */
  readonly #deleted = new Set<string>();
  #saving: Promise<boolean> = Promise.resolve(true);
  #retry: NodeJS.Timeout | undefined;

  getTexts(): Record<string, string> {
    const texts = { ...config.getAllSessionDrafts(), ...Object.fromEntries(this.#texts) };
    return Object.fromEntries(Object.entries(texts).filter(([, text]) => text));
  }

  async setText(sessionId: string, text: string): Promise<void> {
    if (this.#deleted.has(sessionId)) return;
    this.#texts.set(sessionId, text);
    await this.save();
  }

  /** Returns the attachments as their files contain them, unchecked. A file that cannot be read is left out. */
  async getAttachments(sessionId: string): Promise<unknown[]> {
    const folder = folderOf(sessionId);
    const unsaved = [...this.#attachments.keys()].filter((file) => dirname(file) === folder);
    if (unsaved.length === 0) removeLeftovers(folder);
    const files = new Set([...listFiles(folder, '.json'), ...unsaved]);
    const attachments = [...files].toSorted().map((file) => this.#attachments.get(file) ?? readAttachment(file));
    return (await Promise.all(attachments)).filter(Boolean);
  }

  async addAttachment(sessionId: string, attachment: DraftAttachment): Promise<void> {
    if (this.#deleted.has(sessionId)) return;
    this.#attachments.set(fileOf(sessionId, attachment.id), attachment);
    await this.save();
  }

  removeAttachments(sessionId: string, ids: readonly string[]): void {
    for (const id of ids) {
      const file = fileOf(sessionId, id);
      this.#attachments.delete(file);
      removeFile(file);
    }
  }

  /** Removes what was sent with a message. The draft's text stays if the user has changed it since. */
  forgetSent(sessionId: string, text: string, attachmentIds: readonly string[]): void {
    this.removeAttachments(sessionId, attachmentIds);
    if (this.getTexts()[sessionId]?.trim() === text.trim()) void this.setText(sessionId, '');
  }

  /** Call this when the user has deleted the session. */
  forgetSession(sessionId: string): void {
    if (this.getTexts()[sessionId]) void this.setText(sessionId, '');
    this.#deleted.add(sessionId);
    setTimeout(() => this.#deleted.delete(sessionId), LATE_CHANGES_MS).unref();
    try {
      const folder = folderOf(sessionId);
      for (const file of this.#attachments.keys()) if (dirname(file) === folder) this.#attachments.delete(file);
      rmSync(folder, { recursive: true, force: true });
    } catch (error) {
      log.error(`The attachments of the deleted session ${sessionId} stay:`, error);
    }
  }

  /** Writes what is not on the disk yet. Resolves to false if something cannot be written. */
  save(): Promise<boolean> {
    return (this.#saving = this.#saving.then(() => this.#write()));
  }

  async #write(): Promise<boolean> {
    clearTimeout(this.#retry);
    const failures = new Map<string, unknown>();
    for (const [sessionId, text] of this.#texts) {
      try {
        config.setSessionDraft(sessionId, text);
        this.#texts.delete(sessionId);
      } catch (error) {
        failures.set(sessionId, error);
      }
    }
    for (const [file, attachment] of this.#attachments) {
      try {
        await writeAttachment(file, attachment);
        // The attachment may have been removed during the write.
        if (!this.#attachments.delete(file)) removeFile(file);
      } catch (error) {
        if (this.#attachments.has(file)) failures.set(basename(dirname(file)), error);
      }
    }
    for (const sessionId of this.#failing) if (!failures.has(sessionId)) this.#failing.delete(sessionId);
    for (const [sessionId, error] of failures) this.#report(sessionId, error);
    if (failures.size > 0) this.#retry = setTimeout(() => void this.save(), RETRY_MS).unref();
    return failures.size === 0;
  }

  #report(sessionId: string, error: unknown): void {
    if (this.#failing.has(sessionId)) return;
    this.#failing.add(sessionId);
    log.error(`The draft of session ${sessionId} cannot be saved:`, error);
    this.onFailure?.(sessionId, error);
  }
}

export const drafts = new Drafts();

function folderOf(sessionId: string): string {
  validateSessionId(sessionId);
  return join(FOLDER, sessionId);
}

const fileOf = (sessionId: string, attachmentId: string) => join(folderOf(sessionId), `${attachmentId}.json`);

function listFiles(folder: string, extension: string): string[] {
  try {
    const names = readdirSync(folder).filter((name) => extname(name) === extension);
    return names.map((name) => join(folder, name));
  } catch {
    return []; // most drafts have no attachments
  }
}

/** Removes the temporary files of writes that were killed. */
function removeLeftovers(folder: string): void {
  for (const file of listFiles(folder, '.tmp')) rmSync(file, { force: true });
}

async function readAttachment(file: string): Promise<unknown> {
  try {
    return JSON.parse(await readFile(file, 'utf8'));
  } catch (error) {
    log.warn(`The attachment of a draft cannot be read: ${file}`, error);
    return null;
  }
}

async function writeAttachment(file: string, attachment: DraftAttachment): Promise<void> {
  ensureFolder(FOLDER);
  ensureFolder(dirname(file));
  await atomicWriteFile(file, JSON.stringify(attachment));
}

/** Removes a file, and its folder if that was the last file. */
function removeFile(file: string): void {
  rmSync(file, { force: true });
  try {
    rmdirSync(dirname(file));
  } catch {
    // The folder contains further attachments, or does not exist.
  }
}
