/*
 * Gives pages the files and notes of a session and tells them when the files change. A watch
 * belongs to a page and lasts until the page ends it, watches another session, or is found to be
 * closed when a change is reported. The conversation file is kept out of both the list and the
 * reports.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { atomicWriteFileSync, isRegularFile, mergeTexts, watchFolders } from '@zorva-agent/shared/utils';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import type { SessionFile } from '../../shared/records.ts';
import type { BridgePage } from '../bridge.ts';
import { taking, text } from './arguments.ts';
import { scanDirectory } from './folder-tree.ts';
import { orElse } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const CONVERSATION_FILE = 'session.jsonl';
const NOTES_FILE = 'notes.md';

/**
 * A change is reported only when the files have stayed unchanged for this long. So several changes in a row are
 * reported once.
 */
const QUIET_MS = 100;

export function sessionFileHandlers({ sessions, windows }: Services) {
  /** For each page, by its id, the function that stops watching. A page watches the files of one session at a time. */
  const watchers = new Map<number, () => void>();
  const unwatch = ({ id }: BridgePage) => {
    // Does nothing for a page without a watch, so it can be called at any time.
    watchers.get(id)?.();
    watchers.delete(id);
  };

  return {
    [IPC_CHANNELS.GET_SESSION_FILES]: taking([text], async (_, id) => {
      const folder = sessions.getSessionPath(id);
      return folder ? scanDirectory(folder, isWorthShowing) : [];
    }),
    [IPC_CHANNELS.WATCH_SESSION_FILES]: taking([text], (page, id) => {
      const folder = sessions.getSessionPath(id);
      if (!folder) return;
      // Ends the old watch before `set` replaces its stop function, because nothing could stop it
      // afterwards. An unknown session has already returned above, so it leaves the current watch
      // running.
      unwatch(page);
      const tell = () => {
        if (page.isReachable) windows.sendToPage(page.id, IPC_CHANNELS.SESSION_FILES_CHANGED, id);
        else unwatch(page); // its window has closed
      };
      watchers.set(page.id, watchSessionFolder(folder, tell));
    }),
    [IPC_CHANNELS.UNWATCH_SESSION_FILES]: unwatch,

    [IPC_CHANNELS.GET_SESSION_NOTES]: taking([text], (_, id) =>
      orElse('', 'Failed to read session notes', () => {
        const folder = sessions.getSessionPath(id);
        return folder ? readNotes(folder) : '';
      }),
    ),
    [IPC_CHANNELS.SET_SESSION_NOTES]: taking([text, text, text], (_, id, notes, read) => {
      const folder = sessions.getSessionPath(id);
      if (!folder) throw new Error(`Session not found: ${id}`);
      // Passes three texts: what the page had read, what it wants to save, and what the file
      // contains now. Reading the file again at this moment lets the merge take into account a
      // change made since the page read it.
      atomicWriteFileSync(join(folder, NOTES_FILE), mergeTexts(read, notes, readNotes(folder)));
    }),
  } satisfies Partial<Handlers>;
}

function readNotes(folder: string): string {
  const file = join(folder, NOTES_FILE);
  // A session without notes has no such file yet and gives an empty text.
  return isRegularFile(file) ? readFileSync(file, 'utf8') : '';
}

/**
 * `scanDirectory` filters the children before their folder, so a folder that holds only empty
 * folders disappears too. The prefix also covers names such as `session.jsonl.tmp`.
 */
function isWorthShowing(entry: SessionFile): boolean {
  return entry.type === 'directory' ? entry.children.length > 0 : !entry.name.startsWith(CONVERSATION_FILE);
}

function watchSessionFolder(folder: string, onChange: () => void): () => void {
  const counts = (path: string) => !path.startsWith('.') && !path.includes(CONVERSATION_FILE);
  let timer: NodeJS.Timeout | undefined;
  const stop = watchFolders(folder, counts, (path) => {
    if (!counts(path)) return;
    // Each change restarts the wait. Changes at 0, 60 and 120 ms lead to one report, at about 220
    // ms.
    clearTimeout(timer);
    timer = setTimeout(onChange, QUIET_MS);
  });
  return () => {
    stop();
    // Drops a report that is still waiting, so `onChange` is not called after the watch has ended.
    clearTimeout(timer);
  };
}
