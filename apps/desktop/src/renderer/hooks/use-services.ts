import { type Atom, atom, useAtomValue } from 'jotai';

// Some features need a service whose address comes from an environment variable. These hooks return whether the address
// is set.

const hasDocsAtom = answerAtom(async () => (await window.appBridge.getDocsUrl()) !== '');
const canShareAtom = answerAtom(() => window.appBridge.canShare());

/** Whether a documentation site is configured. If not, the application hides its links to the documentation. */
export function useHasDocs(): boolean {
  return useAtomValue(hasDocsAtom);
}

/** Whether a service for shared sessions is configured. If not, the application hides the commands for sharing. */
export function useCanShare(): boolean {
  return useAtomValue(canShareAtom);
}

/**
 * Creates an atom for a yes-or-no question to the main process. The question is sent when the first component uses the
 * atom. Until the answer arrives, the value is false.
 */
function answerAtom(ask: () => Promise<boolean>): Atom<boolean> {
  const answer = atom(false);
  answer.onMount = (set) => {
    if (!window.appBridge) return;
    ask().then(set, (error: unknown) => console.error('Failed to ask which services are set up:', error));
  };
  return answer;
}
