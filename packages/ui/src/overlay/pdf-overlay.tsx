/*
 * Shows one PDF out of a list, with a navigator and a button that copies the path. The selected
 * index gives the path, `useFile` reads its bytes, and `LazyPdf` draws them. Reading and drawing
 * can both fail, and either failure replaces the document with a message.
 */
import { FileText } from 'lucide-react';
import { useState } from 'react';
import { type Reader, useFile } from '../lib/use-file.ts';
import { ItemNavigator, type PreviewItem } from '../preview/item-navigator.tsx';
import { LazyPdf } from '../preview/lazy-pdf.tsx';
import { Note } from '../ui/block-frame.tsx';
import { CopyButton } from '../ui/buttons.tsx';
import { failure } from './fullscreen-overlay-base.tsx';
import { type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

export function PDFPreviewOverlay({
  items,
  initialIndex = 0,
  loadPdfData,
  ...frame
}: OverlayProps & { items: PreviewItem[]; initialIndex?: number; loadPdfData?: Reader<Uint8Array> }) {
  // `initialIndex` counts only for the first render. Later changes to it do not move the
  // selection.
  const [index, select] = useState(initialIndex);
  // Stores the path with the reason, so that a drawing error of one file does not appear on the
  // next.
  const [unreadable, setUnreadable] = useState<{ path: string; reason: string }>();
  const path = items[index]?.src ?? '';
  const { content, error, isLoading } = useFile(frame.isOpen ? path : undefined, loadPdfData, 'Failed to load PDF');
  const message = unreadable?.path === path ? `Failed to load PDF: ${unreadable.reason}` : error;

  // The key gives each path a fresh renderer, so no page count or scroll state carries over.
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={{ icon: FileText, label: 'PDF' }}
      filePath={path}
      error={failure('Load Failed', loadPdfData ? message : 'Cannot load PDF')}
      headerActions={
        <>
          <ItemNavigator items={items} activeIndex={index} onSelect={select} size="md" />
          <CopyButton content={path} title="Copy path" />
        </>
      }
    >
      {isLoading && <Note>Loading PDF...</Note>}
      {content && !message && (
        <div className="px-[32px] select-text">
          <LazyPdf key={path} bytes={content} onError={({ message: reason }) => setUnreadable({ path, reason })} />
        </div>
      )}
    </PreviewOverlay>
  );
}
