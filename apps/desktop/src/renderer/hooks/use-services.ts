import { type Atom, atom, useAtomValue } from 'jotai';

// Features that need a service, whose address comes from an environment variable.

const hasDocsAtom = answerAtom(async () => (await window.appBridge.getDocsUrl()) !== '');
const canShareAtom = answerAtom(() => window.appBridge.canShare());

/** Whether a documentation site is configured. Otherwise, links to it are hidden. */
export function useHasDocs(): boolean {
  return useAtomValue(hasDocsAtom);
}

/** Whether a service for shared sessions is configured. Otherwise, the commands for sharing are hidden. */
export function useCanShare(): boolean {
  return useAtomValue(canShareAtom);
}

/** False until the main process has answered. The request is sent when the first component uses the atom. */
function answerAtom(ask: () => Promise<boolean>): Atom<boolean> {
  const answer = atom(false);
  answer.onMount = (set) => {
    if (!window.appBridge) return;
    ask().then(set, (error: unknown) => console.error('Failed to ask which services are set up:', error));
  };
  return answer;
}
