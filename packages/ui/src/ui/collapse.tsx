/*
 * Shows and hides a section with an animated height, and draws the arrow that tells whether it is
 * open. Both take `isOpen` from the caller and hold no state.
 */
import { ChevronRight } from 'lucide-react';
import { AnimatePresence, motion } from 'motion/react';
import type { ReactNode } from 'react';
import { cn } from '../lib/cn.ts';

/** Animates opening and closing, but not the first drawing. The content exists only while it is open. */
export function Collapse({ isOpen, children }: { isOpen: boolean; children: ReactNode }) {
  // `AnimatePresence` has to stay mounted with the condition inside it, because it keeps the
  // removed content in place until the `exit` animation ends.
  return (
    <AnimatePresence initial={false}>
      {isOpen && (
        <motion.div
          className="overflow-y-clip"
          initial={{ height: 0, opacity: 0 }}
          animate={{ height: 'auto', opacity: 1 }}
          exit={{ height: 0, opacity: 0 }}
          transition={{ duration: 0.2, ease: 'easeInOut' }}
        >
          {children}
        </motion.div>
      )}
    </AnimatePresence>
  );
}

export function Chevron({ isOpen, className }: { isOpen: boolean; className?: string }) {
  return (
    <ChevronRight className={cn('size-[12px] shrink-0 transition duration-200', isOpen && 'rotate-90', className)} />
  );
}
