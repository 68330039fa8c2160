import { getDefaultStore } from 'jotai';

/** The store of the page. Hooks use it too, because there is no provider. */
export const store = getDefaultStore();
