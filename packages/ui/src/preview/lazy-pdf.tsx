import { type ComponentProps, lazy, Suspense } from 'react';
import { Note } from '../ui/block-frame.tsx';

const PdfDocument = lazy(async () => ({ default: (await import('./pdf-document.tsx')).PdfDocument }));

/** Loads the PDF renderer with the first document, because the renderer is large. */
export function LazyPdf(props: ComponentProps<typeof PdfDocument>) {
  return (
    <Suspense fallback={<Note>Rendering...</Note>}>
      <PdfDocument {...props} />
    </Suspense>
  );
}
