import { useEffect, useState } from 'react';
import { toSearchForm } from '@zorva-agent/core/utils';
import type { FileSearchResult } from '../../../../shared/types.ts';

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
      const files = await window.appBridge.searchFiles(basePath, query).catch((error: unknown) => {
        console.error('[mention] The file search failed:', error);
        return [];
      });
      if (isWanted) setAnswer({ basePath, query, files });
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
    if (next === null) setAnswer(null);
  }

  return { files: answer?.files ?? [], isSearching, onQuery };
}

function covers(answer: Answer, query: string): boolean {
  const isComplete = answer.files.length < SEARCH_LIMIT;
  return isComplete ? toSearchForm(query).startsWith(toSearchForm(answer.query)) : query === answer.query;
}
