import { atom, getDefaultStore } from 'jotai';

/** The page waits for this answer behind its loading indicator. A failure shows its text instead. */
export const homeDirAtom = atom(() => window.appBridge.getHomeDir().catch(String));

/** Null until the first event. */
export const windowFocusAtom = atom<boolean | null>(null);

// Here and not in a component: an event that comes before its subscription is lost.
window.appBridge.onWindowFocusChange((hasFocus) => getDefaultStore().set(windowFocusAtom, hasFocus));
