/*
 * Shows a diagram's SVG inline, scaled to the width of the text column, with a button that opens
 * it in an overlay. The SVG comes from `useDiagram`; the measured column width then decides the
 * size and the left margin.
 */
import { use, useCallback, useMemo, useState } from 'react';
import { MarkdownContext } from '../context/markdown.ts';
import { cn } from '../lib/cn.ts';
import { fitDiagram, parseSvgSize } from '../lib/diagram-size.ts';
import { useScrollFade } from '../lib/use-scroll-fade.ts';
import { MermaidPreviewOverlay } from '../overlay/mermaid-overlay.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import { DiagramPlaceholder } from './diagram-placeholder.tsx';
import type { RichBlockProps } from './rich-block-props.ts';
import { useDiagram } from './use-diagram.ts';

const ASSUMED_COLUMN = 600;

export function MarkdownMermaidBlock({ code, fallback }: RichBlockProps) {
  const svg = useDiagram(code);
  if (svg === undefined) return <DiagramPlaceholder code={code} />;
  // An empty string means that the diagram cannot be drawn, so the code is shown instead.
  // Undefined, handled above, means that the layout is not done yet.
  return svg ? <Diagram svg={svg} code={code} /> : fallback;
}

function Diagram({ svg, code }: { svg: string; code: string }) {
  const { leadingDiagram } = use(MarkdownContext);
  const [isOpen, setOpen] = useState(false);
  const [column, setColumn] = useState(0);
  const { scrollRef, maskImage } = useScrollFade();
  // Keeps the same object while the SVG is the same, so that a render caused by a new width does
  // not make React set the markup again.
  const markup = useMemo(() => ({ __html: svg }), [svg]);

  // The empty dependency list keeps this ref callback the same. A new function at each render
  // would make React disconnect the observer and measure again every time.
  const measure = useCallback((box: HTMLElement | null) => {
    if (!box) return undefined;
    const observer = new ResizeObserver(() => setColumn(box.clientWidth));
    observer.observe(box);
    // Also measures immediately, so that the first painted size is correct.
    setColumn(box.clientWidth);
    return () => observer.disconnect();
  }, []);

  const size = parseSvgSize(svg);
  // Before the first measurement `column` is 0, so the size is computed for 600 pixels and the
  // margin stays 0. Later, a centered picture of 400 pixels in a column of 701 gets a margin of
  // 150, not 150.5.
  const shown = size && fitDiagram(size, column || ASSUMED_COLUMN);
  // Rounds the margin, because thin lines blur if they begin at half a pixel. Automatic margins would not be rounded.
  const marginLeft = shown?.isCentered && column ? Math.floor((column - shown.width) / 2) : 0;
  return (
    <div ref={measure} data-diagram className="group/block relative">
      {code !== leadingDiagram && (
        <FullscreenButton
          className={cn(SHOWN_ON_HOVER, 'absolute top-1 right-1 z-local bg-background shadow-minimal')}
          onClick={() => setOpen(true)}
        />
      )}
      <div ref={scrollRef} className="focus-ring overflow-x-auto overflow-y-hidden" style={{ maskImage }}>
        <div
          className="[&>svg]:size-full"
          style={{ width: shown?.width, height: shown?.height, marginLeft }}
          dangerouslySetInnerHTML={markup}
        />
      </div>
      <MermaidPreviewOverlay isOpen={isOpen} onClose={() => setOpen(false)} svg={svg} code={code} />
    </div>
  );
}
