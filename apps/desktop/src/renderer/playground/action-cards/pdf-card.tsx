/*
 * Renders a bundled PDF one page at a time inside a sample card. The import with `?url` yields an
 * address, which `PdfFile` loads; its success callback stores the page count, and that count
 * switches the tag from the loading text and decides whether the pager appears.
 */
import { countOf } from '@zorva-agent/ui/lib/format.ts';
import { PdfFile, PdfPage } from '@zorva-agent/ui/preview/pdf-document.tsx';
import { Note } from '@zorva-agent/ui/ui/block-frame.tsx';
import { FileText } from 'lucide-react';
import { useState } from 'react';
import invoice from '@/assets/samples/sample-invoice.pdf?url';
import { styled } from '@/components/ui/styled.tsx';
import { SampleCard } from './define-card.tsx';

const PAGE_WIDTH = 480;

/**
 * Created once at module level, so the component keeps its identity; made inside `PdfCard`, it
 * would be a new type on each render and its buttons would be remounted.
 */
const PageButton = styled(
  'button',
  'page-button',
  'focus-ring rounded-[4px] px-1.5 py-0.5 enabled:hover:text-foreground disabled:opacity-30',
);

/** Shows the sample invoice under any `filename`, which is only the title of the card. */
export function PdfCard({ filename }: { filename: string }) {
  // Zero means that the document has not loaded yet.
  const [pageCount, setPageCount] = useState(0);
  // Counted from 1. The buttons are disabled at 1 and at `pageCount`, which keeps the number in
  // range.
  const [page, setPage] = useState(1);
  // The page has a fixed width, so a narrow card scrolls sideways. Safe centring then falls back
  // to the start, keeping the left edge reachable.
  return (
    <SampleCard
      icon={FileText}
      title={filename}
      tag={pageCount > 0 ? countOf(pageCount, 'page') : 'Loading...'}
      brandColor={{ light: '#D32F2F', dark: '#EF5350' }}
      actions={{ 'Copy Text': 'Copy text', Download: 'Download', 'Open Fullscreen': 'Fullscreen' }}
      body={
        <>
          <PdfFile
            file={invoice}
            loading={<Note>Loading PDF...</Note>}
            className="flex justify-center-safe overflow-x-auto rounded-[8px] bg-foreground-5 p-2"
            onLoadSuccess={({ numPages }) => setPageCount(numPages)}
          >
            <PdfPage
              pageNumber={page}
              width={PAGE_WIDTH}
              loading=""
              renderTextLayer={false}
              renderAnnotationLayer={false}
            />
          </PdfFile>
          {pageCount > 1 && (
            <div className="flex items-center justify-center gap-[12px] border-t pt-2 text-[12px] text-muted-foreground">
              <PageButton disabled={page === 1} onClick={() => setPage(page - 1)}>
                Prev
              </PageButton>
              <span className="tabular-nums">{`${page} / ${pageCount}`}</span>
              <PageButton disabled={page === pageCount} onClick={() => setPage(page + 1)}>
                Next
              </PageButton>
            </div>
          )}
        </>
      }
    />
  );
}
