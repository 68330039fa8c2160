import { useRef } from 'react';
import { findMentions } from '@/lib/mentions.ts';
import type { FreeFormInputProps, Outcome } from './composer-props.ts';

export type SourceSelection = ReturnType<typeof useSourceSelection>;

/**
 * Returns functions that choose the session's sources. The picker calls them, and so does the composer when a mention
 * is typed or removed. Each change starts from `enabledSourceSlugs`, so the caller must update that list at once.
 */
export function useSourceSelection({ sources = [], enabledSourceSlugs = [], onSourcesChange }: FreeFormInputProps) {
  const pending = useRef<Promise<boolean>>(null);
  const mentionedIn = (text: string) =>
    findMentions(text, [], sources).flatMap(({ type, id }) => (type === 'source' ? [id] : []));

  /** Sets the session's sources. Resolves to false if this fails. Returns null if there is nothing to change. */
  function change(slugs: string[]): Promise<boolean> | null {
    if (!onSourcesChange || slugs.length === enabledSourceSlugs.length) return null;
    const update = succeeds(() => onSourcesChange(slugs), 'Failed to sync sources:').finally(() => {
      if (pending.current === update) pending.current = null;
    });
    pending.current = update;
    return update;
  }

  const select = (slugs: string[]) => change([...new Set([...enabledSourceSlugs, ...slugs])]);
  const deselect = (slugs: string[]) => change(enabledSourceSlugs.filter((slug) => !slugs.includes(slug)));

  return {
    select,
    toggle: (slug: string) => (enabledSourceSlugs.includes(slug) ? deselect : select)([slug]),
    selectMentioned: (text: string) => select(mentionedIn(text)),
    /** Removes a source when its last mention is removed. */
    followEdit(previous: string, value: string) {
      const left = mentionedIn(value);
      void deselect(mentionedIn(previous).filter((slug) => !left.includes(slug)));
    },
    getPending: () => pending.current,
  };
}

export async function succeeds(request: () => Outcome, failureText: string): Promise<boolean> {
  try {
    return (await request()) !== false;
  } catch (error) {
    console.error(`[FreeFormInput] ${failureText}`, error);
    return false;
  }
}
