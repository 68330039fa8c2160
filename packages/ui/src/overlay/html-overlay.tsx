/*
 * Shows one HTML document out of a list inside a frame. The selected index picks the item, its
 * path goes to the file hook, and the loaded text feeds both the copy button and the sheet. The
 * sheet stays transparent until the frame has loaded, then measures the document and takes on its
 * size.
 */
import { Globe } from 'lucide-react';
import { useState } from 'react';
import { cn } from '../lib/cn.ts';
import { type Reader, useFile } from '../lib/use-file.ts';
import { HtmlFrame } from '../preview/html-frame.tsx';
import { ItemNavigator, type PreviewItem } from '../preview/item-navigator.tsx';
import { Note } from '../ui/block-frame.tsx';
import { CopyButton } from '../ui/buttons.tsx';
import { OVERLAY_CARD, type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

interface Props extends OverlayProps {
  items: PreviewItem[];
  initialIndex?: number;
  title?: string;
  onLoadContent?: Reader<string>;
}

/**
 * In pixels, the lower limit for the measured height and also for the width from which the card's
 * maximum is computed.
 */
const MIN_HEIGHT = 400;
const SIDE_PADDING = 64;

export function HtmlPreviewOverlay({ items, initialIndex = 0, title, onLoadContent, ...frame }: Props) {
  const [index, select] = useState(initialIndex);
  // An index outside the list, as with an empty list, leaves both values undefined, and the title
  // then falls back to the property or the fixed text.
  const { src, label } = items[index] ?? {};
  const { content, error, isLoading } = useFile(
    frame.isOpen ? src : undefined,
    onLoadContent,
    'Failed to load content',
  );
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={{ icon: Globe, label: 'HTML' }}
      title={title || label || 'HTML Preview'}
      headerActions={
        <>
          <ItemNavigator items={items} activeIndex={index} onSelect={select} size="md" />
          <CopyButton content={content ?? ''} title="Copy HTML" />
        </>
      }
    >
      {content === undefined ? (
        <Note isError={!isLoading}>{isLoading ? 'Loading...' : (error ?? 'Cannot load content')}</Note>
      ) : (
        <Sheet key={index} html={content} title={label || title || 'HTML Preview'} />
      )}
    </PreviewOverlay>
  );
}

/** Makes the frame as large as its document, so that only the overlay scrolls. */
function Sheet({ html, title }: { html: string; title: string }) {
  // Undefined until the frame loads. The sheet is keyed by the item index, so switching items
  // starts again without the previous item's size.
  const [size, setSize] = useState<{ width: number; height: number }>();
  const measure = ({ documentElement: root, body }: Document) => {
    root.style.overflowY = 'hidden';
    const { width } = body.style;
    body.style.width = 'fit-content';
    // The left offset stands for the margin on one side. The cap keeps a body centred by auto
    // margins from counting its whole free space. With an offset of 8 and a scroll width of 700,
    // the result is 700 + 16 + 1 = 717, and the card may become 717 + 128 = 845 wide.
    const margins = Math.max(0, 2 * Math.min(body.getBoundingClientRect().left, SIDE_PADDING));
    const fitting = Math.ceil(body.scrollWidth + margins) + 1;
    // Restored before the height is read, because text wraps differently at the trial width.
    body.style.width = width;
    setSize({ width: fitting, height: Math.max(MIN_HEIGHT, root.offsetHeight, body.scrollHeight) });
  };
  return (
    <div className="px-6">
      <div
        style={{ maxWidth: size && Math.max(size.width, MIN_HEIGHT) + 2 * SIDE_PADDING, paddingInline: SIDE_PADDING }}
        className={cn(
          OVERLAY_CARD,
          'mx-auto bg-white pt-[24px] pb-[36px] transition-opacity duration-200',
          !size && 'opacity-0',
        )}
      >
        <HtmlFrame
          html={html}
          title={title}
          style={{ height: size?.height ?? 'calc(100vh - 200px)' }}
          onLoad={measure}
        />
      </div>
    </div>
  );
}
