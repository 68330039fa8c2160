import { type Resource, useResource } from '@/atoms/resource.ts';

/** One entry of a list of the workspace, for as long as the list has it. */
export function useListed<Entry>(list: Resource<Entry[]>, isMeant: (entry: Entry) => boolean, notFound: string) {
  const { value, loading, error } = useResource(list);
  const entry = value.find(isMeant);
  return { entry, loading, error: entry ? undefined : (error ?? notFound) };
}
