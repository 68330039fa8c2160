import { type ReactNode, useEffect, useMemo, useState } from 'react';
import { createRequiredContext } from './required.ts';

/** How long after the first Escape a second one interrupts. */
export const ESC_TIMEOUT_MS = 2000;

interface EscapeInterrupt {
  /** The next Escape interrupts. */
  showEscapeOverlay: boolean;
  /** True when the caller is to interrupt now. */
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
