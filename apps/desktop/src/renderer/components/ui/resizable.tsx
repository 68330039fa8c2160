/*
 * Lays out panels by percentage and lets the user move the edge between two neighbours. The group
 * is controlled: a handle reports pixels, the group turns them into shares and passes a new layout
 * to its caller, which must hand it back as `layout`. `useResizablePanels` can be that caller, and
 * also stores each layout under a key.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { Children, Fragment, type ReactNode, useCallback, useState } from 'react';
import * as z from 'zod';
import { get, KEYS, set } from '@/lib/local-storage.ts';
import { ResizeHandle } from './resize-handle.tsx';
import { styled } from './styled.tsx';

const MIN_PANEL_SIZE = 48;

export const ResizablePanel = styled('div', 'resizable-panel', 'size-full overflow-hidden');

interface ResizablePanelGroupProps {
  direction?: 'horizontal' | 'vertical';
  /** Each panel's share, in percent. */
  layout: number[];
  onLayoutChange: (layout: number[]) => void;
  children: ReactNode;
  className?: string;
}

/** Panels that share the space of their parent, with a handle between them. */
export function ResizablePanelGroup({
  direction,
  layout,
  onLayoutChange,
  children,
  className,
}: ResizablePanelGroupProps) {
  const isRow = direction !== 'vertical';
  const [pixelsPerPercent, setPixelsPerPercent] = useState(1);
  // Must keep its identity between renders, or React would disconnect and recreate the observer
  // each time. It changes only with the direction, which decides the side to measure.
  const measure = useCallback(
    (group: HTMLDivElement) => {
      // A group 800 pixels wide gives 8 pixels per percent. A hidden group measures 0 and falls
      // back to 1, so that `onChange` never divides by zero.
      const observer = new ResizeObserver(() =>
        setPixelsPerPercent((isRow ? group.clientWidth : group.clientHeight) / 100 || 1),
      );
      observer.observe(group);
      return () => observer.disconnect();
    },
    [isRow],
  );

  return (
    <div
      ref={measure}
      data-slot="resizable-panel-group"
      className={cn('flex size-full', !isRow && 'flex-col', className)}
    >
      {Children.toArray(children).map((panel, index) => {
        // Only the two shares beside a handle change, and their sum stays the same. With [30, 70]
        // at 8 pixels per percent, the handle is at 240 and may go up to 752; moving it to 320
        // gives [40, 60]. The last panel has no `next`, and so no handle.
        const [share = 0, next] = layout.slice(index);
        return (
          <Fragment key={index}>
            <div className="min-h-0 min-w-0 basis-0" style={{ flexGrow: share }}>
              {panel}
            </div>
            {next !== undefined && (
              <ResizeHandle
                hasLine
                label="パネルの大きさ"
                axis={isRow ? 'x' : 'y'}
                value={share * pixelsPerPercent}
                min={MIN_PANEL_SIZE}
                max={(share + next) * pixelsPerPercent - MIN_PANEL_SIZE}
                onChange={(size) =>
                  onLayoutChange(
                    layout.toSpliced(index, 2, size / pixelsPerPercent, share + next - size / pixelsPerPercent),
                  )
                }
              />
            )}
          </Fragment>
        );
      })}
    </div>
  );
}

/** The layout of a group of panels. It is stored, so that a restart does not change it. */
export function useResizablePanels(key: string, defaultSizes: number[]) {
  // Read only on the first render, so a later change of `key` does not load another layout.
  const [layout, setLayout] = useState(() =>
    get(KEYS.panelLayout, z.array(z.number()).length(defaultSizes.length), defaultSizes, key),
  );
  const onLayoutChange = useCallback(
    (sizes: number[]) => {
      setLayout(sizes);
      set(KEYS.panelLayout, sizes, key);
    },
    [key],
  );
  return { layout, onLayoutChange };
}
