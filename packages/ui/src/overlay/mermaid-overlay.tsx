/*
 * Shows a rendered diagram that can be zoomed and panned by wheel, keyboard, pointer, buttons and
 * a preset menu. These inputs are turned into functions from the old view to the new one, and a
 * single apply function runs them on the state. The view then becomes one CSS transform on the
 * diagram, whose untransformed position is the middle of the canvas. Steps from keys and buttons
 * are animated, while wheel and drag follow the hand directly.
 */
import { Check, Minus, Plus, RotateCcw, Workflow } from 'lucide-react';
import { type PointerEvent, useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { isComposing } from '../lib/composition.ts';
import { parseSvgSize } from '../lib/diagram-size.ts';
import { CopyButton, IconButton, TextButton } from '../ui/buttons.tsx';
import {
  DropdownMenu,
  DropdownMenuTrigger,
  StyledDropdownMenuContent,
  StyledDropdownMenuItem,
  StyledDropdownMenuSeparator,
} from '../ui/styled-dropdown.tsx';
import { PreviewOverlay } from './preview-overlay.tsx';
import {
  centeredAt,
  fitInto,
  INITIAL_VIEW,
  MAX_ZOOM,
  MIN_ZOOM,
  panBy,
  type View,
  wheelFactor,
  ZOOM_PRESETS,
  ZOOM_STEP,
  zoomBy,
} from './zoom.ts';

interface Props {
  isOpen: boolean;
  onClose: () => void;
  /** Must come from the diagram renderer, because it is inserted into the page as HTML. */
  svg: string;
  code: string;
}

/**
 * Takes the current view as its argument instead of closing over one, so the same move can sit in
 * a constant table and be applied to whatever state is latest.
 */
type Move = (view: View) => View;

const zoomIn: Move = (view) => zoomBy(view, ZOOM_STEP);
/**
 * The reciprocal factor makes one step out undo one step in, as long as neither hits a zoom limit.
 */
const zoomOut: Move = (view) => zoomBy(view, 1 / ZOOM_STEP);
const reset: Move = () => INITIAL_VIEW;

const PAN_STEP = 60;
/**
 * Looked up only while Command or Control is held. The equals sign is included because on many
 * keyboards plus shares its key and would otherwise need Shift.
 */
const KEYS_WITH_MODIFIER: Partial<Record<string, Move>> = { '+': zoomIn, '=': zoomIn, '-': zoomOut, '0': reset };
/**
 * The signs are those of a drag in the opposite direction: ArrowLeft passes +60, like dragging the
 * diagram to the right, so the part further left comes into sight.
 */
const KEYS: Partial<Record<string, Move>> = {
  ArrowLeft: (view) => panBy(view, PAN_STEP, 0),
  ArrowRight: (view) => panBy(view, -PAN_STEP, 0),
  ArrowUp: (view) => panBy(view, 0, PAN_STEP),
  ArrowDown: (view) => panBy(view, 0, -PAN_STEP),
};

/**
 * Mounting the viewer only while open discards the zoom on closing and removes the key listener
 * from the window.
 */
export function MermaidPreviewOverlay({ isOpen, ...props }: Props) {
  return isOpen && <Viewer {...props} />;
}

function Viewer({ onClose, svg, code }: Omit<Props, 'isOpen'>) {
  const [{ view, isAnimated }, setState] = useState({ view: INITIAL_VIEW, isAnimated: false });
  // Kept in state and not in a ref, because setting it renders again and so runs the effect below
  // once the element exists.
  const [canvas, setCanvas] = useState<HTMLElement | null>(null);
  const pointer = useRef({ x: 0, y: 0 });
  // The object stays the same until the diagram changes, so the many renders during a drag do not
  // pass new markup.
  const markup = useMemo(() => ({ __html: svg }), [svg]);
  // The updater form lets several events before one render build on each other. The empty
  // dependency list keeps the function stable, so the listeners are not attached again on each
  // render.
  const apply = useCallback(
    (move: Move, animates = true) => setState((state) => ({ view: move(state.view), isAnimated: animates })),
    [],
  );

  useEffect(() => {
    if (!canvas) return undefined;
    const onWheel = (event: WheelEvent) => {
      event.preventDefault();
      event.stopPropagation();
      const { x, y, width, height } = canvas.getBoundingClientRect();
      // Measured from the middle of the canvas, where the view has its origin. With a canvas 1000
      // wide starting at 0, a pointer at 700 gives x = 200.
      const point = { x: event.clientX - x - width / 2, y: event.clientY - y - height / 2 };
      apply((current) => zoomBy(current, wheelFactor(event), point), false);
    };
    const onKeyDown = (event: KeyboardEvent) => {
      if (isComposing(event) || event.altKey) return;
      // Leaves plain arrow keys to the preset menu and its trigger. The zoom keys with a modifier
      // skip this check and work there too.
      const isInMenu = event.target instanceof Element && event.target.closest('[role="menu"], [aria-haspopup]');
      const move = event.metaKey || event.ctrlKey ? KEYS_WITH_MODIFIER[event.key] : !isInMenu && KEYS[event.key];
      // Unlisted keys return here before the default is prevented, so they keep their usual
      // effect.
      if (!move) return;
      event.preventDefault();
      apply(move);
    };
    // React's own wheel listener is passive, so it cannot prevent scrolling.
    canvas.addEventListener('wheel', onWheel, { passive: false });
    window.addEventListener('keydown', onKeyDown);
    return () => {
      canvas.removeEventListener('wheel', onWheel);
      window.removeEventListener('keydown', onKeyDown);
    };
  }, [canvas, apply]);

  function startDrag(event: PointerEvent) {
    if (event.button !== 0) return;
    // Capture keeps the moves coming when the pointer leaves the canvas. It also serves as the
    // sign that a drag is running, and the browser releases it on pointer up, so no handler is
    // needed for the end.
    event.currentTarget.setPointerCapture(event.pointerId);
    pointer.current = { x: event.clientX, y: event.clientY };
  }

  function drag({ currentTarget, pointerId, clientX, clientY }: PointerEvent) {
    if (!currentTarget.hasPointerCapture(pointerId)) return;
    // Copied before the ref is overwritten, because the updater below may run later and would then
    // read the new position. A move from 100 to 130 pans by 30.
    const { x, y } = pointer.current;
    pointer.current = { x: clientX, y: clientY };
    apply((current) => panBy(current, clientX - x, clientY - y), false);
  }

  // Without a size, the offsets below become 0 and the fit command resets the view instead.
  const size = parseSvgSize(svg);
  const actions = (
    <>
      <div className="flex items-center rounded-[6px] bg-background shadow-minimal">
        <IconButton title="Zoom out (⌘−)" disabled={view.scale <= MIN_ZOOM} onClick={() => apply(zoomOut)}>
          <Minus />
        </IconButton>
        <ZoomPresetMenu
          zoomPercent={Math.round(view.scale * 100)}
          onZoomToFit={() => apply(size && canvas ? () => fitInto(canvas.getBoundingClientRect(), size) : reset)}
          onZoomToPreset={(percent) => apply(() => centeredAt(percent / 100))}
        />
        <IconButton title="Zoom in (⌘+)" disabled={view.scale >= MAX_ZOOM} onClick={() => apply(zoomIn)}>
          <Plus />
        </IconButton>
      </div>
      <IconButton
        title="Reset zoom (⌘0)"
        disabled={view.scale === 1 && !view.x && !view.y}
        onClick={() => apply(reset)}
      >
        <RotateCcw />
      </IconButton>
      <CopyButton content={code} title="Copy code" />
    </>
  );

  return (
    <PreviewOverlay
      isOpen
      onClose={onClose}
      typeBadge={{ icon: Workflow, label: 'Diagram' }}
      title="Mermaid Diagram"
      headerActions={actions}
    >
      <div
        ref={setCanvas}
        // Tells the window to leave the zoom keys to this element.
        data-own-zoom
        className="relative -my-[24px] h-[calc(100vh-48px)] cursor-grab touch-none overflow-hidden select-none active:cursor-grabbing"
        onPointerDown={startDrag}
        onPointerMove={drag}
        onDoubleClick={() => apply(reset)}
      >
        <div
          className={cn('absolute', isAnimated && 'transition-transform duration-150 ease-out')}
          style={{
            left: `calc(50% - ${(size?.width ?? 0) / 2}px)`,
            top: `calc(50% - ${(size?.height ?? 0) / 2}px)`,
            transform: `translate(${view.x}px, ${view.y}px) scale(${view.scale})`,
          }}
          dangerouslySetInnerHTML={markup}
        />
      </div>
    </PreviewOverlay>
  );
}

function ZoomPresetMenu({
  zoomPercent,
  onZoomToFit,
  onZoomToPreset,
}: {
  /**
   * Already rounded, so a scale of 0.998 arrives as 100 and ticks a preset of 100.
   */
  zoomPercent: number;
  onZoomToFit: () => void;
  /**
   * Receives whole percent; the viewer divides by 100 to get the scale.
   */
  onZoomToPreset: (percent: number) => void;
}) {
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <TextButton title="Zoom presets" className="w-[48px] justify-center tabular-nums">
          {zoomPercent}%
        </TextButton>
      </DropdownMenuTrigger>
      <StyledDropdownMenuContent align="end" className="z-floating-menu min-w-[140px]">
        <StyledDropdownMenuItem onSelect={onZoomToFit}>Zoom to Fit</StyledDropdownMenuItem>
        <StyledDropdownMenuSeparator />
        {ZOOM_PRESETS.map((percent) => (
          <StyledDropdownMenuItem
            key={percent}
            className={cn('justify-between', percent === zoomPercent && 'font-medium')}
            onSelect={() => onZoomToPreset(percent)}
          >
            {percent}%{percent === zoomPercent && <Check />}
          </StyledDropdownMenuItem>
        ))}
      </StyledDropdownMenuContent>
    </DropdownMenu>
  );
}
