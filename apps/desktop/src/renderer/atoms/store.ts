import { getDefaultStore } from 'jotai';

/** The page's one store: hooks without a provider read the same. */
export const store = getDefaultStore();
