/*
 * Lists the preview blocks in a scrollable box, each with the colour and sign of its kind. A
 * layout effect watches the size and the scroll position of the box and stores whether text
 * remains below the visible part. That state alone decides whether the button appears that scrolls
 * further down.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { MarkedText } from '@zorva-agent/ui/ui/marked-text.tsx';
import { ChevronsDown } from 'lucide-react';
import { useLayoutEffect, useRef, useState } from 'react';
import type { PreviewBlock } from './call-preview.ts';

/**
 * The sign is drawn in an element of its own that cannot be selected, so copied text does not
 * contain it. A kind with an empty sign gets no such element.
 */
const LOOKS = {
  subject: { sign: '', className: '' },
  note: { sign: '⚠', className: 'bg-info/10 text-info-text' },
  text: { sign: '', className: 'text-foreground/80' },
  removed: { sign: '−', className: 'bg-destructive/10 text-destructive-text' },
  added: { sign: '+', className: 'bg-success/10 text-success-text' },
};

/**
 * Shows what a call will do, and a hint if a part of it is not visible. In a small window, the preview is lower, so
 * that the buttons below it stay visible.
 */
export function PermissionPreview({ blocks }: { blocks: readonly PreviewBlock[] }) {
  const viewport = useRef<HTMLDivElement>(null);
  const [hasMore, setHasMore] = useState(false);
  // Counts the line breaks in the text, not the lines after wrapping. Blocks with "a\nb" and "c"
  // give 3, and an empty text counts as 1.
  const lineCount = blocks.reduce((count, { text }) => count + text.split('\n').length, 0);

  useLayoutEffect(() => {
    const element = viewport.current;
    if (!element) return;
    // Up to 4 pixels below the visible part are ignored, because scroll positions can be
    // fractional and may not reach the exact end. With a height of 500, of which 300 are visible,
    // a position of 197 leaves 3, and the hint disappears.
    const measure = () => setHasMore(element.scrollHeight - element.scrollTop - element.clientHeight > 4);
    const observer = new ResizeObserver(measure);
    // The observer also reports once when it starts, which gives the first measurement without a
    // separate call.
    observer.observe(element);
    element.addEventListener('scroll', measure);
    return () => {
      observer.disconnect();
      element.removeEventListener('scroll', measure);
    };
  }, []);

  return (
    <div className="relative">
      <div
        ref={viewport}
        role="region"
        aria-label="実行される内容"
        tabIndex={0}
        className="focus-ring max-h-[min(40vh,100vh-310px)] overflow-y-auto rounded-md bg-foreground/5 py-1.5 font-mono text-xs leading-relaxed [font-variant-ligatures:none] select-text"
      >
        {blocks.map(({ kind, text }, index) => (
          <div key={index} data-kind={kind} className={cn('flex gap-2 px-2.5 py-0.5', LOOKS[kind].className)}>
            {LOOKS[kind].sign && <span className="opacity-70 select-none">{LOOKS[kind].sign}</span>}
            <div className="min-w-0 whitespace-pre-wrap wrap-anywhere">
              <MarkedText text={text} />
            </div>
          </div>
        ))}
      </div>
      {hasMore && (
        <button
          type="button"
          tabIndex={-1}
          onClick={() => viewport.current?.scrollBy({ top: viewport.current.clientHeight * 0.8, behavior: 'smooth' })}
          className="absolute -bottom-2.5 left-1/2 flex h-5 -translate-x-1/2 items-center gap-1 rounded-full bg-background px-2 text-[11px] font-medium whitespace-nowrap text-info-text shadow-minimal"
        >
          <ChevronsDown className="size-3" />
          続きがあります（全 {lineCount} 行）
        </button>
      )}
    </div>
  );
}
