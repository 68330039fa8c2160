import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useEffect, useEffectEvent } from 'react';
import { ZorvaAgentsSymbol } from '@/components/icons/zorva-agents-symbol.tsx';

const FADE_MS = 500;

/** Covers the window while it starts. As soon as it begins to fade, the page below can be used. */
export function SplashScreen({ isExiting, onExitComplete }: { isExiting: boolean; onExitComplete?: () => void }) {
  const complete = useEffectEvent(() => onExitComplete?.());
  // Waits with a timer and not for the end of the CSS transition, because a splash screen that was never painted has no
  // transition.
  useEffect(() => {
    if (!isExiting) return undefined;
    const timer = setTimeout(() => complete(), FADE_MS);
    return () => clearTimeout(timer);
  }, [isExiting]);

  return (
    <div
      data-slot="splash"
      className={cn(
        'fixed inset-0 z-splash grid place-items-center bg-background transition-opacity duration-500 ease-out',
        isExiting && 'pointer-events-none opacity-0',
      )}
    >
      <ZorvaAgentsSymbol
        className={cn(
          'h-[32px] scale-150 text-accent transition-[scale,opacity] duration-200 ease-[cubic-bezier(0.16,1,0.3,1)]',
          isExiting && 'scale-300 opacity-0',
        )}
      />
    </div>
  );
}
