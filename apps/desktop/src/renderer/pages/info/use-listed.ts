import { type Resource, useResource } from '@/atoms/resource.ts';

/** Returns the entry of a list for which `isMeant` returns true. If there is none, returns `notFound` as the error. */
export function useListed<Entry>(list: Resource<Entry[]>, isMeant: (entry: Entry) => boolean, notFound: string) {
  const { value, loading, error } = useResource(list);
  const entry = value.find(isMeant);
  return { entry, loading, error: entry ? undefined : (error ?? notFound) };
}
