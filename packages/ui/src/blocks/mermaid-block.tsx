import { renderMermaidSvg } from '@zorva-agent/mermaid';
import { use, useCallback, useMemo, useState } from 'react';
import { cn } from '../lib/cn.ts';
import { useScrollFade } from '../lib/use-scroll-fade.ts';
import { MarkdownContext } from '../markdown/markdown-context.ts';
import { MermaidPreviewOverlay } from '../overlay/mermaid-overlay.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import { fitDiagram, parseSvgSize } from './diagram-size.ts';
import type { RichBlockProps } from './rich-block-props.ts';

/** The page resolves these, so a change of theme draws nothing anew. */
const THEME_COLORS = {
  bg: 'var(--background)',
  fg: 'var(--foreground)',
  accent: 'var(--accent)',
  line: 'var(--foreground-30)',
  muted: 'var(--muted-foreground)',
  surface: 'var(--foreground-3)',
  border: 'var(--foreground-20)',
  transparent: true,
};
const ASSUMED_COLUMN = 600;
const KEPT_PICTURES = 100;

/** By their text, the last used last. A block is mounted anew when its answer ends or its session is opened again. */
const pictures = new Map<string, string>();

export function MarkdownMermaidBlock({ code, fallback }: RichBlockProps) {
  const svg = useMemo(() => pictureOf(code), [code]);
  return svg ? <Diagram svg={svg} code={code} /> : fallback;
}

function Diagram({ svg, code }: { svg: string; code: string }) {
  const { leadingDiagram } = use(MarkdownContext);
  const [isOpen, setOpen] = useState(false);
  const [column, setColumn] = useState(0);
  const { scrollRef, maskImage } = useScrollFade();
  const markup = useMemo(() => ({ __html: svg }), [svg]);

  const measure = useCallback((box: HTMLElement | null) => {
    if (!box) return undefined;
    const observer = new ResizeObserver(() => setColumn(box.clientWidth));
    observer.observe(box);
    // At once too, so that the first size that is painted is the right one.
    setColumn(box.clientWidth);
    return () => observer.disconnect();
  }, []);

  const size = parseSvgSize(svg);
  const shown = size && fitDiagram(size, column || ASSUMED_COLUMN);
  // Not by auto margins: on half a pixel, thin lines blur.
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

/** Empty for a text that cannot be drawn. */
function pictureOf(code: string): string {
  let svg = pictures.get(code);
  try {
    svg ??= renderMermaidSvg(code, THEME_COLORS);
  } catch {
    // Expected of every kind and syntax that the renderer lacks. The code is shown, and says it all.
    svg = '';
  }
  pictures.delete(code);
  pictures.set(code, svg);
  const [oldest = ''] = pictures.keys();
  if (pictures.size > KEPT_PICTURES) pictures.delete(oldest);
  return svg;
}
