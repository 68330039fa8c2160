/*
 * Fades in a hint that a second Escape interrupts the turn, and fades it out again. It handles no
 * keys and keeps no timer; the parent decides through `isVisible`.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { AnimatePresence, motion } from 'motion/react';
import { Kbd } from '@/components/ui/kbd.tsx';

/** Shown after the first Escape while a turn is running. It covers its positioned parent. */
export function EscapeInterruptOverlay({ isVisible, className }: { isVisible: boolean; className?: string }) {
  // The condition has to stay inside `AnimatePresence`, which keeps the removed element until its
  // exit fade ends. If the parent unmounted this whole component instead, the hint would vanish at
  // once.
  return (
    <AnimatePresence>
      {isVisible && (
        <motion.div
          role="status"
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.15 }}
          className={cn(
            'absolute inset-0 z-local flex items-center justify-center gap-[6px] rounded-b-[12px] text-[14px] font-medium shadow-tinted select-none [--shadow-color:var(--info-rgb)]',
            'bg-[color-mix(in_srgb,var(--info)_10%,var(--background))] text-[color-mix(in_oklab,var(--info)_30%,var(--foreground))]',
            className,
          )}
        >
          Press <Kbd className="bg-current/10 text-inherit">Esc</Kbd> again to interrupt
        </motion.div>
      )}
    </AnimatePresence>
  );
}
