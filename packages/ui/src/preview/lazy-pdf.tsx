import { type ComponentProps, lazy, Suspense } from 'react';
import { Note } from '../ui/block-frame.tsx';

const PdfDocument = lazy(async () => ({ default: (await import('./pdf-document.tsx')).PdfDocument }));

/** The PDF renderer is large, and is loaded with the first document. */
export function LazyPdf(props: ComponentProps<typeof PdfDocument>) {
  return (
    <Suspense fallback={<Note>Rendering...</Note>}>
      <PdfDocument {...props} />
    </Suspense>
  );
}
