import { atom } from 'jotai';
import { store } from './store.ts';

/** Whether the search field of the session list is open. */
export const isSearchActiveAtom = atom(false);

export const searchQueryAtom = atom('');

/** The number of matches in the visible chat, and the index of the current match. */
export const chatMatchInfoAtom = atom({ count: 0, index: 0 });

export function closeSearch(): void {
  store.set(isSearchActiveAtom, false);
  store.set(searchQueryAtom, '');
}
