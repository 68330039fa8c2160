import { getDefaultStore } from 'jotai';

/**
 * The store that contains the values of all atoms in the page. Components use it too, because there is no other
 * provider.
 */
export const store = getDefaultStore();
