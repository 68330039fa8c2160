/*
 * Passes on the Radix collapsible parts and adds a separate container that animates its height and
 * opacity, controlled by a single flag.
 */
import { AnimatePresence, motion } from 'motion/react';
import { Collapsible as Primitive } from 'radix-ui';
import type { ReactNode } from 'react';

export const Collapsible = Primitive.Root;
export const CollapsibleTrigger = Primitive.Trigger;
export const CollapsibleContent = Primitive.Content;

/** A spring that takes a fifth of a second and does not overshoot. */
export const springTransition = { type: 'spring', stiffness: 1400, damping: 75 } as const;

export interface AnimatedCollapsibleContentProps {
  isOpen: boolean;
  children: ReactNode;
  className?: string;
}

/**
 * Closed content stays mounted until the exit animation ends and is then removed, so its state is
 * lost. Content that is open at the first render appears without an animation.
 */
export function AnimatedCollapsibleContent({ isOpen, ...props }: AnimatedCollapsibleContentProps) {
  // The clip cuts off content above and below while the height changes, but leaves 20px at the
  // sides for shadows and focus rings.
  return (
    <AnimatePresence initial={false}>
      {isOpen && (
        <motion.div
          initial={{ height: 0, opacity: 0 }}
          animate={{ height: 'auto', opacity: 1 }}
          exit={{ height: 0, opacity: 0 }}
          transition={springTransition}
          style={{ clipPath: 'inset(0 -20px)' }}
          {...props}
        />
      )}
    </AnimatePresence>
  );
}
