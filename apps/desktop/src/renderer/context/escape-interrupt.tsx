import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { createRequiredContext } from './required.ts';

/** How long the first Escape counts. If the user presses Escape again within this time, the agent is interrupted. */
export const ESC_TIMEOUT_MS = 2000;

interface EscapeInterrupt {
  /** True while the next Escape would interrupt the agent. */
  showEscapeOverlay: boolean;
  /** Call this for each Escape. Returns true if the caller must now interrupt the agent. */
  handleEscapePress(): boolean;
  dismissOverlay(): void;
}

const [EscapeInterruptContext, useEscapeInterrupt] = createRequiredContext<EscapeInterrupt>(
  'useEscapeInterrupt must be used within an EscapeInterruptProvider',
);

export { useEscapeInterrupt };

export function EscapeInterruptProvider({ children }: { children: ReactNode }) {
  const [isArmed, setIsArmed] = useState(false);
  useEffect(() => {
    if (!isArmed) return undefined;
    const timer = setTimeout(() => setIsArmed(false), ESC_TIMEOUT_MS);
    return () => clearTimeout(timer);
  }, [isArmed]);

  const value = useMemo(
    () => ({
      showEscapeOverlay: isArmed,
      handleEscapePress() {
        setIsArmed(!isArmed);
        return isArmed;
      },
      dismissOverlay: () => setIsArmed(false),
    }),
    [isArmed],
  );
  return <EscapeInterruptContext value={value}>{children}</EscapeInterruptContext>;
}
