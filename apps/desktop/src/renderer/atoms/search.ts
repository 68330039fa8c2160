import { atom } from 'jotai';
import { store } from './store.ts';

/** The search of the session list is open, also while nothing is typed in it. */
export const isSearchActiveAtom = atom(false);

export const searchQueryAtom = atom('');

/** How often the shown chat has the searched text, and at which of these places it stands. */
export const chatMatchInfoAtom = atom({ count: 0, index: 0 });

export function closeSearch(): void {
  store.set(isSearchActiveAtom, false);
  store.set(searchQueryAtom, '');
}
