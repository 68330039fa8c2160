import { AnimatePresence, motion } from 'motion/react';
import { lazy, Suspense, useState } from 'react';

const PulsingGlow = lazy(async () => ({ default: (await import('./pulsing-glow.tsx')).PulsingGlow }));

/** A light that moves along the edge of its positioned parent. Without WebGL, it is a ring that does not move. */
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
  const [hasWebGl] = useState(() => new OffscreenCanvas(1, 1).getContext('webgl2') !== null);
  const ring = <div className="size-full rounded-[inherit] inset-ring-2 inset-ring-accent/40" />;
  if (!hasWebGl) return ring;
  return (
    <Suspense fallback={ring}>
      <PulsingGlow />
    </Suspense>
  );
}
