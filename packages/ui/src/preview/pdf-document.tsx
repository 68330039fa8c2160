import workerAddress from 'pdfjs-dist/build/pdf.worker.min.mjs?url';
import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react';
import { Document, type DocumentProps, Page, pdfjs } from 'react-pdf';
import 'react-pdf/dist/Page/AnnotationLayer.css';
import 'react-pdf/dist/Page/TextLayer.css';
import { usePlatform } from '../context/platform.tsx';
import { Note } from '../ui/block-frame.tsx';
import { interceptLink } from './foreign-documents.ts';

pdfjs.GlobalWorkerOptions.workerSrc = workerAddress;

interface Props {
  bytes: Uint8Array;
  /** Shows only the first page, as a picture. */
  isCover?: boolean;
  onError?: (error: Error) => void;
}

/**
 * Tables for Japanese character encodings. Many PDF files only name such an encoding and do not contain its table, so
 * the renderer needs these files to show the text.
 */
const CHARACTER_MAPS = import.meta.glob<string>('../../../../node_modules/pdfjs-dist/cmaps/*.bcmap', {
  query: '?url&no-inline',
  import: 'default',
  eager: true,
  exhaustive: true,
});

class CharacterMapReader {
  async fetch({ name }: { name: string }) {
    const [, address] = Object.entries(CHARACTER_MAPS).find(([path]) => path.endsWith(`/${name}.bcmap`)) ?? [];
    if (!address) throw new Error(`Unknown character map "${name}"`);
    return { cMapData: new Uint8Array(await (await fetch(address)).arrayBuffer()), isCompressed: true };
  }
}

const OPTIONS = { isEvalSupported: false, CMapReaderFactory: CharacterMapReader };
const COVER_WIDTH = 500;
const MAX_PAGE_WIDTH = 850;
/** Height divided by width, for a page that is not drawn yet. */
const PAPER_RATIO = 1.3;

export function PdfDocument({ bytes, isCover, onError }: Props) {
  const { onOpenUrl } = usePlatform();
  // Passes a copy of the bytes, because the worker takes over the memory of the array that it receives.
  const file = useMemo(() => ({ data: bytes.slice() }), [bytes]);
  const [pageCount, setPageCount] = useState(0);
  const follow = (event: MouseEvent) => interceptLink(event.nativeEvent, onOpenUrl);
  const box = useRef<HTMLDivElement>(null);
  const [boxWidth, setBoxWidth] = useState(0);
  const width = Math.min(isCover ? COVER_WIDTH : MAX_PAGE_WIDTH, boxWidth);

  useEffect(() => {
    if (!box.current) return undefined;
    const observer = new ResizeObserver(([entry]) => entry && setBoxWidth(Math.floor(entry.contentRect.width)));
    observer.observe(box.current);
    return () => observer.disconnect();
  }, []);

  return (
    <div ref={box} onClickCapture={follow} onAuxClickCapture={follow}>
      <PdfFile
        file={file}
        className="flex flex-col items-center gap-4"
        onLoadSuccess={({ numPages }) => setPageCount(numPages)}
        onLoadError={onError}
        // Scrolls to the target of a link inside the document. The library itself finds only pages that are already
        // drawn.
        onItemClick={({ pageNumber }) =>
          box.current?.querySelector(`[data-sheet="${pageNumber}"]`)?.scrollIntoView({ block: 'start' })
        }
      >
        {boxWidth === 0 ? null : isCover ? (
          <Page pageNumber={1} width={width} loading="" renderTextLayer={false} renderAnnotationLayer={false} />
        ) : (
          Array.from({ length: pageCount }, (_, index) => <LazyPage key={index} number={index + 1} width={width} />)
        )}
      </PdfFile>
    </div>
  );
}

/** Opens a document for the `PdfPage`s inside it. */
export function PdfFile(props: DocumentProps) {
  return (
    <Document
      options={OPTIONS}
      loading={<Note>Rendering...</Note>}
      error={<Note isError>Failed to render PDF</Note>}
      // Refuses to enter a password. Without this, the library would ask for one in a browser dialog that cannot be
      // cancelled.
      onPassword={(answer) => answer(null)}
      {...props}
    />
  );
}

export { Page as PdfPage };

/** Draws a page only when the reader comes near it, because a drawn page needs megabytes of memory. */
function LazyPage({ number, width }: { number: number; width: number }) {
  const [isNear, setNear] = useState(number <= 3);
  const blank = <div style={{ width, height: width * PAPER_RATIO }} className="bg-white" />;
  const watch = (sheet: HTMLDivElement) => {
    const observer = new IntersectionObserver(
      (entries) => entries.some(({ isIntersecting }) => isIntersecting) && setNear(true),
    );
    observer.observe(sheet);
    return () => observer.disconnect();
  };
  return (
    <div ref={isNear ? undefined : watch} data-sheet={number} className="shadow-middle">
      {isNear ? <Page pageNumber={number} width={width} loading={blank} /> : blank}
    </div>
  );
}
