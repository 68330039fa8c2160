/*
 * Loads the list of a session's files, keeps it up to date and draws it as a tree. The hook asks
 * for the list at the start and after each change event for this session. The open folders are in
 * a stored atom for the session, which all rows share through the props of FileTreeItem.
 */
import { useAtom } from 'jotai';
import { useEffect, useMemo, useState } from 'react';
import { z } from 'zod';
import { storedAtom, withMember } from '@/atoms/stored.ts';
import { KEYS } from '@/lib/local-storage.ts';
import type { SessionFile } from '../../../shared/records.ts';
import { FileTreeItem } from './file-tree-item.tsx';

/**
 * Shows the files in a session's folder, and follows their changes. Use the session's id as its React key, so that no
 * files of another session stay visible.
 */
export function SessionFilesSection({ sessionId }: { sessionId: string }) {
  const files = useSessionFiles(sessionId);
  // The atom must stay the same between renders, because useAtom treats a new atom as a different
  // state.
  const [expanded, setExpanded] = useAtom(
    useMemo(() => storedAtom(KEYS.sessionFilesExpandedFolders, z.array(z.string()), [], sessionId), [sessionId]),
  );
  // Passes the wanted result, open or closed, as seen in the last render.
  const toggle = (path: string) => setExpanded((paths) => withMember(paths, path, !expanded.includes(path)));

  return (
    <section aria-label="ファイル" className="flex min-h-0 flex-1 flex-col select-none">
      <h2 className="px-4 pt-4 pb-2 text-xs font-medium text-muted-foreground">ファイル</h2>
      {files?.length ? (
        <ul className="min-h-0 overflow-x-hidden overflow-y-auto px-2 pt-0.5 pb-2">
          {files.map((file) => (
            <FileTreeItem key={file.path} file={file} expanded={expanded} onToggle={toggle} />
          ))}
        </ul>
      ) : (
        <p className="px-4 text-xs leading-relaxed text-muted-foreground">
          {files ? 'このチャットで添付または作成されたファイルがここに表示されます。' : '読み込み中...'}
        </p>
      )}
    </section>
  );
}

/** Null until the first list has arrived. */
function useSessionFiles(sessionId: string): SessionFile[] | null {
  const [files, setFiles] = useState<SessionFile[] | null>(null);
  useEffect(() => {
    const { appBridge } = window;
    // Returns undefined, so after a failed request the list below becomes empty and the loading
    // text goes away.
    const complain = (error: unknown) => console.error('Failed to load session files:', error);
    let latest = 0;
    async function list(): Promise<void> {
      // Answers can arrive out of order. If request 2 starts before request 1 has answered, latest
      // is 2 and the answer to 1 is dropped.
      const request = ++latest;
      const answer = await appBridge.getSessionFiles(sessionId).catch(complain);
      if (request === latest) setFiles(answer ?? []);
    }
    // Subscribes before the first request, so that a change during that request leads to another
    // one.
    const unsubscribe = appBridge.onSessionFilesChanged((id) => id === sessionId && void list());
    appBridge.watchSessionFiles(sessionId).catch(complain);
    void list();
    return () => {
      // Makes every open request outdated, so none of them sets the state after the cleanup.
      latest++;
      unsubscribe();
      appBridge.unwatchSessionFiles().catch(complain);
    };
  }, [sessionId]);
  return files;
}
