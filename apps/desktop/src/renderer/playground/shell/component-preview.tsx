/*
 * Draws the chosen entry in a resizable frame, under a bar with its name, size and background
 * choices. The values from the panel pass through an error boundary and the shared providers to an
 * inner component, which merges them with the sample data and renders the entry. The size comes
 * from browser storage, except during a drag, when a temporary size takes its place. The
 * background is kept only in component state.
 */
import { reasonOf } from '@zorva-agent/core/utils';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { ErrorBoundary } from '@zorva-agent/ui/ui/error-boundary.tsx';
import { Fragment, useMemo, useState } from 'react';
import { Button } from '@/components/ui/button.tsx';
import type { ComponentEntry, PropValues } from '../registry/types.ts';
import { resizeOnPress, type Size } from '../resize.ts';
import { PreviewProviders } from '../wrappers.tsx';
import { mergeProps } from './prop-values.ts';
import { Segment, Segments } from './segments.tsx';
import { DEFAULT_SIZE, SMALLEST_SIZE, STORED_SIZE, useStored } from './view-state.ts';

/**
 * The state holds an element of this array and the buttons compare it by identity, so the elements
 * must not be copied.
 */
const BACKGROUNDS = [
  { label: 'Default', look: 'bg-background' },
  { label: 'Light', look: 'bg-white' },
  { label: 'Dark', look: 'bg-zinc-900' },
  {
    label: 'Checkered',
    look: 'bg-[repeating-conic-gradient(var(--tile)_0_25%,transparent_0_50%)] bg-size-[20px_20px] [--tile:#f0f0f0] dark:[--tile:#2a2a2a]',
  },
] as const;

/**
 * An entry without a layout is centred. The safe alignment falls back to the start when the
 * content is larger than the frame, so that its top and left edges can still be reached by
 * scrolling.
 */
const LAYOUTS = {
  centered: 'flex items-center-safe justify-center-safe overflow-auto',
  top: 'overflow-auto',
  full: 'overflow-hidden',
};

/**
 * The first item is passed to `resizeOnPress` as the axes, and the second places the handle. The
 * negative offsets put the handles outside the frame's edge, apart from the component.
 */
const HANDLES = [
  ['x', 'inset-y-3 -right-2.5 w-2 cursor-ew-resize'],
  ['y', 'inset-x-3 -bottom-2.5 h-2 cursor-ns-resize'],
  ['both', '-right-2.5 -bottom-2.5 size-3.5 cursor-nwse-resize bg-foreground/10'],
] as const;

interface ComponentPreviewProps {
  component: ComponentEntry;
  props: PropValues;
}

export function ComponentPreview({ component: entry, props }: ComponentPreviewProps) {
  const [background, setBackground] = useState<(typeof BACKGROUNDS)[number]>(BACKGROUNDS[0]);
  const [storedSize, storeSize] = useStored(STORED_SIZE);
  const [draggedSize, setDraggedSize] = useState<Size | null>(null);
  // With 800 × 600 stored and a drag that has reached 900 × 600, this is 900 × 600. The stored
  // size stays as it was until the drag ends, so storage is not written at each movement.
  const size = draggedSize ?? storedSize;

  // React applies both updates together, so the frame does not jump back to the old size in
  // between. If no dragged size was set, this stores the same object again and changes nothing.
  function endDrag() {
    storeSize(size);
    setDraggedSize(null);
  }

  // The key on the frame mounts a new boundary and component when the entry changes, so no state
  // leaks from one entry to the next. New properties only reset the boundary after an error. Paint
  // containment keeps even fixed-position content of the component inside the frame. A drag ends
  // on lost pointer capture, which follows a cancelled pointer as well as a release.
  return (
    <main className="flex min-w-0 flex-1 flex-col">
      <div className="border-b px-6 pt-4 pb-3">
        <h2 className="text-lg font-semibold tracking-tight">{entry.name}</h2>
        <p className="text-sm text-muted-foreground">{entry.description}</p>
        <div className="mt-3 flex flex-wrap items-center gap-2 text-xs text-muted-foreground">
          <span className="font-mono">{`${Math.round(size.width)} × ${Math.round(size.height)}`}</span>
          <Button variant="ghost" size="sm" className="h-6 px-2 text-xs" onClick={() => storeSize(DEFAULT_SIZE)}>
            Reset
          </Button>
          <span className="ml-auto">Background:</span>
          <Segments label="Background">
            {BACKGROUNDS.map((each) => (
              <Segment key={each.label} isChosen={each === background} onClick={() => setBackground(each)}>
                {each.label}
              </Segment>
            ))}
          </Segments>
        </div>
      </div>
      <div className="flex min-h-0 flex-1 overflow-auto bg-foreground-2 p-6">
        <div className="relative m-auto shrink-0" style={size}>
          <div
            key={entry.id}
            data-slot="preview"
            className={cn(
              'relative size-full rounded-[12px] border contain-paint',
              LAYOUTS[entry.layout ?? 'centered'],
              background.look,
            )}
          >
            <ErrorBoundary name={entry.name} resetKey={props} fallback={showFailure}>
              <PreviewProviders>
                <Drawn component={entry} props={props} />
              </PreviewProviders>
            </ErrorBoundary>
          </div>
          {HANDLES.map(([axes, place]) => (
            <div
              key={axes}
              data-resizes={axes}
              className={cn('absolute touch-none rounded-full transition-colors hover:bg-foreground/20', place)}
              onPointerDown={resizeOnPress(size, SMALLEST_SIZE, setDraggedSize, axes)}
              onLostPointerCapture={endDrag}
            />
          ))}
        </div>
      </div>
    </main>
  );
}

/**
 * Renders the component with its values. This is a separate component inside the error boundary, because `mergeProps`
 * creates sample data and may throw.
 */
function Drawn({ component: entry, props }: ComponentPreviewProps) {
  // A fragment stands in for a missing wrapper and adds no element that could affect the layout.
  const { component: Component, wrapper: Wrapper = Fragment } = entry;
  // Resizing or changing the background renders this again with the same `entry` and `props`. The
  // memo then keeps the sample data, so the component does not receive new objects at each pointer
  // movement.
  const merged = useMemo(() => mergeProps(entry, props), [entry, props]);
  return (
    <Wrapper>
      <Component {...merged} />
    </Wrapper>
  );
}

/**
 * Takes `unknown` because JavaScript can throw any value, not just an `Error`. The message keeps
 * its line breaks.
 */
function showFailure(error: unknown) {
  return (
    <div role="alert" className="m-6 rounded-[8px] bg-destructive/5 p-4 text-sm text-destructive-text">
      <p className="font-medium">This entry could not be drawn.</p>
      <p className="mt-1 font-mono text-xs whitespace-pre-wrap wrap-anywhere">{reasonOf(error)}</p>
    </div>
  );
}
