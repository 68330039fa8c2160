import { useAtomValue } from 'jotai';
import type { WorkspaceResource } from '@/atoms/workspace-resource.ts';

export function useResource<Value>({ valueAtom, isLoadedAtom, errorAtom }: WorkspaceResource<Value>) {
  return {
    value: useAtomValue(valueAtom),
    loading: !useAtomValue(isLoadedAtom),
    error: useAtomValue(errorAtom) ?? undefined,
  };
}

/** One entry of a list of the workspace, for as long as the list has it. */
export function useListed<Entry>(
  list: WorkspaceResource<Entry[]>,
  isMeant: (entry: Entry) => boolean,
  notFound: string,
) {
  const { value, loading, error } = useResource(list);
  const entry = value.find(isMeant);
  return { entry, loading, error: entry ? undefined : (error ?? notFound) };
}
