import { AnimatePresence, motion } from 'motion/react';
import { lazy, Suspense, useState } from 'react';
import { inspectWebGl } from '@/lib/webgl.ts';

const PulsingGlow = lazy(async () => ({ default: (await import('./pulsing-glow.tsx')).PulsingGlow }));

/**
 * A light that moves along the edge of its positioned parent. Without a graphics card, or if the user wants less motion,
 * it is a ring that does not move.
 */
export function UltrathinkGlow({ enabled }: { enabled: boolean }) {
  return (
    <AnimatePresence>
      {enabled && (
        <motion.div
          data-slot="ultrathink-glow"
          initial={{ opacity: 0 }}
          animate={{ opacity: 1 }}
          exit={{ opacity: 0 }}
          transition={{ duration: 0.3 }}
          className="pointer-events-none absolute inset-0 overflow-hidden rounded-[inherit]"
        >
          <Light />
        </motion.div>
      )}
    </AnimatePresence>
  );
}

function Light() {
  const [canMove] = useState(() => inspectWebGl()?.isStill === false);
  const ring = <div className="size-full rounded-[inherit] inset-ring-2 inset-ring-accent/40" />;
  if (!canMove) return ring;
  return (
    <Suspense fallback={ring}>
      <PulsingGlow />
    </Suspense>
  );
}
