import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useAtomValue } from 'jotai';
import { motion } from 'motion/react';
import type { ReactNode } from 'react';
import { isResizingAtom, type Region } from '@/atoms/layout.ts';
import { ResizeHandle } from '@/components/ui/resize-handle.tsx';

/** A spring that does not overshoot. */
export const springTransition = { type: 'spring', stiffness: 600, damping: 49 } as const;
const AT_ONCE = { duration: 0 };

interface RegionColumnProps {
  name: string;
  region: Region;
  isShown: boolean;
  skipsAnimation?: boolean;
  className?: string;
  /**
   * The caller creates these elements, so React does not draw them again while the user drags the edge of the column.
   */
  children: ReactNode;
}

/** A column that can be hidden. During the animation, its content keeps its width and is cut off at the edge. */
export function RegionColumn({ name, region, isShown, skipsAnimation, className, children }: RegionColumnProps) {
  const width = useAtomValue(region.widthAtom);
  const isResizing = useAtomValue(isResizingAtom);
  return (
    <motion.div
      data-region={name}
      inert={!isShown}
      initial={false}
      animate={isShown ? { width, opacity: 1 } : { width: 0, opacity: 0 }}
      transition={isResizing || skipsAnimation ? AT_ONCE : springTransition}
      className={cn('shrink-0 overflow-clip', className)}
    >
      <div className="flex h-full flex-col" style={{ width }}>
        {children}
      </div>
    </motion.div>
  );
}

interface RegionHandleProps {
  region: Region;
  label: string;
  /** Set if the region is to the right of its handle. */
  isReversed?: boolean;
  className?: string;
}

export function RegionHandle({ region, ...props }: RegionHandleProps) {
  const { min, max, dragTo, drop } = region;
  const width = useAtomValue(region.widthAtom);
  return <ResizeHandle axis="x" value={width} min={min} max={max} onChange={dragTo} onCommit={drop} {...props} />;
}
