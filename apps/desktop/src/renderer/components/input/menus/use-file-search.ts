import { reasonOf, toSearchForm } from '@zorva-agent/core/utils';
import { useEffect, useState } from 'react';
import { mentionLog } from '@/lib/logger.ts';
import type { FileSearchResult } from '../../../../shared/types.ts';
import { findMentionItems } from './mention-items.ts';

interface Answer {
  basePath: string;
  query: string;
  files: FileSearchResult[];
}

const PAUSE_MS = 150;
/**
 * The main process returns at most this number of files. If it returns fewer, the list is complete, and a longer query
 * only needs to filter it.
 */
const SEARCH_LIMIT = 50;

/** Finds files below a folder that may match the query. It returns the last results until new ones arrive. */
export function useFileSearch(basePath: string | undefined) {
  const [query, setQuery] = useState<string | null>(null);
  const [lastAnswer, setAnswer] = useState<Answer | null>(null);
  const answer = lastAnswer?.basePath === basePath ? lastAnswer : null;
  const isSearching = Boolean(basePath && query && !(answer && covers(answer, query)));

  useEffect(() => {
    if (!isSearching || !basePath || !query) return;
    let isWanted = true;
    const timer = setTimeout(async () => {
      mentionLog.info('calling IPC searchFiles:', basePath, query);
      let files: FileSearchResult[] = [];
      try {
        files = await window.appBridge.searchFiles(basePath, query);
        mentionLog.info('IPC returned:', files.length, 'results');
      } catch (error) {
        mentionLog.info('IPC searchFiles error:', reasonOf(error));
      }
      if (!isWanted) return;
      setAnswer({ basePath, query, files });
      mentionLog.info('after cache filter:', countItems(files, query), 'items');
    }, PAUSE_MS);
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [isSearching, basePath, query]);

  /**
   * `next` is null when the menu closes. The results are removed then, because files may change before the next search.
   */
  function onQuery(next: string | null) {
    setQuery(next);
    if (next === null) return setAnswer(null);
    mentionLog.info('filterText:', next, 'basePath:', basePath, 'cacheSize:', answer?.files.length ?? 0);
    if (!basePath || !next) mentionLog.info('skipping file search (no basePath or empty filter)');
    else if (answer && covers(answer, next)) mentionLog.info('cache hit:', countItems(answer.files, next), 'items');
  }

  return { files: answer?.files ?? [], isSearching, onQuery };
}

/** The number of rows that the menu shows for these files. */
function countItems(files: readonly FileSearchResult[], query: string): number {
  return findMentionItems({ skills: [], sources: [], files }, query).length;
}

function covers(answer: Answer, query: string): boolean {
  const isComplete = answer.files.length < SEARCH_LIMIT;
  return isComplete ? toSearchForm(query).startsWith(toSearchForm(answer.query)) : query === answer.query;
}
