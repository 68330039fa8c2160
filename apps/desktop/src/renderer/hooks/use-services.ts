import { type Atom, atom, useAtomValue } from 'jotai';

// What the page offers only where the environment names a service for it.

const hasDocsAtom = answerAtom(async () => (await window.appBridge.getDocsUrl()) !== '');
const canShareAtom = answerAtom(() => window.appBridge.canShare());

/** Whether a documentation site is set up. Without one, links to it are left out. */
export function useHasDocs(): boolean {
  return useAtomValue(hasDocsAtom);
}

/** Whether a service for shared sessions is set up. Without one, the ways to share are left out. */
export function useCanShare(): boolean {
  return useAtomValue(canShareAtom);
}

/** False until the main process has answered. It is asked when the first component needs the answer. */
function answerAtom(ask: () => Promise<boolean>): Atom<boolean> {
  const answer = atom(false);
  answer.onMount = (set) => {
    if (!window.appBridge) return;
    ask().then(set, (error: unknown) => console.error('Failed to ask which services are set up:', error));
  };
  return answer;
}
