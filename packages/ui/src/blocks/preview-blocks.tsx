/*
 * Shows HTML and PDF files that a block names by path, inline and in a fullscreen overlay. Both
 * blocks pass their text and a platform reader to `usePreview`, which parses the text, holds the
 * selected index and reads the selected file. `PreviewFrame` draws the shared parts from that
 * state: title, item navigation, loading note and error. The inline preview and the overlay use
 * the same `read` function.
 */
import { FileText, Globe, type LucideIcon } from 'lucide-react';
import { type ReactNode, useMemo, useState } from 'react';
import { usePlatform } from '../context/platform.tsx';
import { fieldsIn, listIn, parseJson, textIn } from '../lib/json.ts';
import { type Reader, rememberingReader, useFile } from '../lib/use-file.ts';
import { HtmlPreviewOverlay } from '../overlay/html-overlay.tsx';
import { PDFPreviewOverlay } from '../overlay/pdf-overlay.tsx';
import { HtmlFrame } from '../preview/html-frame.tsx';
import { ItemNavigator, type PreviewItem } from '../preview/item-navigator.tsx';
import { LazyPdf } from '../preview/lazy-pdf.tsx';
import { BlockFrame, Note } from '../ui/block-frame.tsx';
import { FullscreenButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import type { RichBlockProps } from './rich-block-props.ts';

/**
 * Height of the inline preview in pixels. The loading state reserves the same height, so both must
 * stay equal.
 */
const HEIGHT = 400;

export function MarkdownHtmlBlock({ code, fallback }: RichBlockProps) {
  const preview = usePreview(code, usePlatform().onReadFile, 'Failed to read HTML file');
  const { items, title, index, file, read } = preview;
  // Each item that was shown keeps its frame, so that it also keeps its scroll position.
  const [documents, setDocuments] = useState<ReadonlyMap<string, string>>(() => new Map());
  const src = items[index]?.src ?? '';
  // Sets state during the render, which makes React render again at once. The comparison ends this
  // after one round, because the map then holds the content. The content is stored under the
  // selected path, so it has to belong to that path.
  if (file.content !== undefined && documents.get(src) !== file.content)
    setDocuments(new Map(documents).set(src, file.content));
  if (items.length === 0) return fallback;

  return (
    <PreviewFrame preview={preview} icon={Globe} name="HTML Preview">
      {Array.from(documents, ([path, html]) => (
        <div key={path} hidden={path !== src}>
          <HtmlFrame
            html={html}
            title={items.find((item) => item.src === path)?.label || title || 'HTML Preview'}
            style={{ height: HEIGHT }}
          />
        </div>
      ))}
      {preview.isFullscreen && (
        <HtmlPreviewOverlay
          isOpen
          onClose={preview.close}
          items={items}
          initialIndex={index}
          title={title}
          onLoadContent={read}
        />
      )}
    </PreviewFrame>
  );
}

export function MarkdownPdfBlock({ code, fallback }: RichBlockProps) {
  const preview = usePreview(code, usePlatform().onReadFileBinary, 'Failed to read PDF file');
  const { items, index, file, read } = preview;
  if (items.length === 0) return fallback;
  // Unlike the HTML block, this one mounts just the selected file. The index is the key, so
  // choosing another item mounts a new viewer instead of giving new bytes to the old one.
  return (
    <PreviewFrame preview={preview} icon={FileText} name="PDF Preview">
      {file.content && (
        <div style={{ height: HEIGHT }} className="overflow-hidden bg-white p-4">
          <LazyPdf key={index} bytes={file.content} isCover />
        </div>
      )}
      {preview.isFullscreen && (
        <PDFPreviewOverlay isOpen onClose={preview.close} items={items} initialIndex={index} loadPdfData={read} />
      )}
    </PreviewFrame>
  );
}

function usePreview<Content>(code: string, reader: Reader<Content> | undefined, failure: string) {
  const body = useMemo(() => readBody(code), [code]);
  // Stays the same function until the platform's reader changes. It is undefined if the platform
  // has no such reader.
  const read = useMemo(() => reader && rememberingReader(reader), [reader]);
  const [index, select] = useState(0);
  const [isFullscreen, setFullscreen] = useState(false);
  // With no items the path is undefined. The hook still has to run, because the callers return
  // their fallback only after all hooks.
  const file = useFile(body.items[index]?.src, read, failure);
  return {
    ...body,
    index,
    select,
    file,
    read,
    isFullscreen,
    open: () => setFullscreen(true),
    close: () => setFullscreen(false),
  };
}

function PreviewFrame<Content>({
  preview,
  icon,
  name,
  children,
}: {
  preview: ReturnType<typeof usePreview<Content>>;
  icon: LucideIcon;
  name: string;
  children: ReactNode;
}) {
  const { items, title, index, select, file, open } = preview;
  // With several items the fullscreen button is visible all the time, next to the navigator. With
  // a single item it gets the hover class.
  return (
    <BlockFrame
      icon={icon}
      title={title || name}
      actions={
        <>
          <ItemNavigator items={items} activeIndex={index} onSelect={select} />
          <FullscreenButton className={items.length > 1 ? undefined : SHOWN_ON_HOVER} onClick={open} />
        </>
      }
    >
      {/* Keeps the height while the file is read, so that the text below does not jump. */}
      <div style={{ minHeight: file.isLoading ? HEIGHT : undefined }} className="relative">
        {file.isLoading && (
          <div className="absolute inset-x-0">
            <Note>Loading...</Note>
          </div>
        )}
        {file.error && <Note isError>{file.error}</Note>}
        {children}
        {file.content !== undefined && (
          <div className="pointer-events-none absolute inset-x-0 bottom-0 h-[32px] bg-linear-to-b from-transparent to-foreground-3" />
        )}
      </div>
    </BlockFrame>
  );
}

function readBody(code: string): { title?: string; items: PreviewItem[] } {
  const body = fieldsIn(parseJson(code));
  const listed = listIn(body.items) ?? [];
  // A list with entries wins over a single `src` at the top level. `{"src": "a.html"}` becomes one
  // item without a label, and `{"items": [{"src": "a.html"}, {"label": "B"}]}` keeps just the
  // first entry, because the second has no path.
  const items = (listed.length > 0 ? listed : [{ src: body.src }])
    .map(fieldsIn)
    .map(({ src, label }) => ({ src: textIn(src) ?? '', label: textIn(label) }));
  // If no entry has a path, the list is empty, and both blocks then return their fallback.
  return { title: textIn(body.title), items: items.filter(({ src }) => src) };
}
