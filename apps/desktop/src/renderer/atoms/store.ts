import { getDefaultStore } from 'jotai';

/**
 * The store that contains the values of all atoms in the page. Components use the same store, because the page has no
 * `Provider` with another one.
 */
export const store = getDefaultStore();
