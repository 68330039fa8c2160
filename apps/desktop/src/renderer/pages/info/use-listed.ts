import { type Resource, useResource } from '@/atoms/resource.ts';

/** Returns one entry of a workspace's list. If the list does not contain the entry, returns an error. */
export function useListed<Entry>(list: Resource<Entry[]>, isMeant: (entry: Entry) => boolean, notFound: string) {
  const { value, loading, error } = useResource(list);
  const entry = value.find(isMeant);
  return { entry, loading, error: entry ? undefined : (error ?? notFound) };
}
