/*
 * Loads an image as a string through the file hook and shows it scaled down to fit the window. A
 * load can fail in two places, in the reader or later when the browser decodes the result, and
 * both end in the same error banner.
 */
import { Image } from 'lucide-react';
import { useState } from 'react';
import { fileName } from '../lib/file-kinds.ts';
import { type Reader, useFile } from '../lib/use-file.ts';
import { Note } from '../ui/block-frame.tsx';
import { CopyButton } from '../ui/buttons.tsx';
import { failure } from './fullscreen-overlay-base.tsx';
import { type OverlayProps, PreviewOverlay } from './preview-overlay.tsx';

const NOT_LOADED = 'Failed to load image';

export function ImagePreviewOverlay({
  filePath,
  loadDataUrl,
  ...frame
}: OverlayProps & { filePath: string; loadDataUrl?: Reader<string> }) {
  const { content, error, isLoading } = useFile(frame.isOpen ? filePath : undefined, loadDataUrl, NOT_LOADED);
  // Holds the content that failed to decode instead of a flag. Different content loaded later no
  // longer equals it and is tried without a reset.
  const [broken, setBroken] = useState<string>();
  // Compared with undefined, so an empty string still reaches the image element.
  const isShown = content !== undefined && content !== broken;
  return (
    <PreviewOverlay
      {...frame}
      typeBadge={{ icon: Image, label: 'Image' }}
      filePath={filePath}
      error={isShown || isLoading ? undefined : failure('Load Failed', error ?? NOT_LOADED)}
      headerActions={<CopyButton content={filePath} title="Copy path" />}
    >
      {isLoading && <Note>Loading image...</Note>}
      {isShown && (
        <img
          src={content}
          alt={fileName(filePath) || 'Image preview'}
          draggable={false}
          className="mx-auto max-h-[calc(100vh-128px)] max-w-[calc(100%-32px)] object-contain"
          onError={() => setBroken(content)}
        />
      )}
    </PreviewOverlay>
  );
}
