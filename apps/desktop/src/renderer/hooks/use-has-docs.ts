import { atom, useAtomValue } from 'jotai';

const hasDocsAtom = atom(false);

hasDocsAtom.onMount = (set) => {
  window.appBridge?.getDocsUrl().then(
    (site) => set(site !== ''),
    (error: unknown) => console.error('Failed to load the address of the documentation:', error),
  );
};

/** Whether a documentation site is set up. Without one, links to it are left out. */
export function useHasDocs(): boolean {
  return useAtomValue(hasDocsAtom);
}
