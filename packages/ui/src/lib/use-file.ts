import { explainFailure } from '@zorva-agent/core/utils';
import { useEffect, useState } from 'react';

export type Reader<Content> = (path: string) => Promise<Content>;

interface FileState<Content> {
  content?: Content;
  error?: string;
  isLoading: boolean;
}

/** Reads a file. Without a path or a reader, it does nothing. */
export function useFile<Content>(
  path: string | undefined,
  read: Reader<Content> | undefined,
  failure: string,
): FileState<Content> {
  const [outcome, setOutcome] = useState<FileState<Content> & { path: string }>();

  useEffect(() => {
    if (!path || !read) return undefined;
    let isWanted = true;
    read(path).then(
      (content) => isWanted && setOutcome({ path, content, isLoading: false }),
      (error: unknown) => isWanted && setOutcome({ path, error: explainFailure(error, failure), isLoading: false }),
    );
    return () => {
      isWanted = false;
    };
  }, [path, read, failure]);

  return outcome && outcome.path === path ? outcome : { isLoading: Boolean(path && read) };
}

/** Makes a reader that reads each file only once. A file that could not be read is tried again at the next request. */
export function rememberingReader<Content>(read: Reader<Content>): Reader<Content> {
  const files = new Map<string, Promise<Content>>();
  return (path) => {
    const file = files.get(path) ?? read(path);
    files.set(path, file);
    file.catch(() => files.delete(path));
    return file;
  };
}
