/*
 * Draws the attachments of a draft as a row of tiles, followed by one spinner for each file that
 * is still loading. It holds no state: a click on a remove button only reports the index, and the
 * tile goes away when the parent passes a shorter list.
 */
import { AttachmentTile } from '@zorva-agent/ui/chat/attachment-tile.tsx';
import { Spinner } from '@zorva-agent/ui/ui/spinner.tsx';
import { X } from 'lucide-react';
import { memo } from 'react';
import type { FileAttachment } from '../../../shared/types.ts';

interface AttachmentPreviewProps {
  attachments: readonly FileAttachment[];
  /**
   * `index` is the place in the `attachments` array of the current render, so the parent must not
   * reorder the list before it applies the index.
   */
  onRemove(index: number): void;
  /**
   * Leaves out the remove buttons altogether instead of greying them out.
   */
  disabled?: boolean;
  /** The number of files that are still being read. */
  loadingCount?: number;
}

/**
 * The key of a tile joins path and index, because pasted or dropped files use their name as path
 * and two of them can share it.
 */
export function AttachmentPreview({ attachments, onRemove, disabled, loadingCount = 0 }: AttachmentPreviewProps) {
  // A file that is still loading is enough to show the row, even before the first attachment
  // exists.
  if (attachments.length === 0 && loadingCount === 0) return null;
  return (
    <ul
      aria-label="添付ファイル"
      className="flex gap-[8px] overflow-x-auto border-b border-border/50 px-4 py-3 select-none"
    >
      {attachments.map((attachment, index) => (
        <li key={`${attachment.path} ${index}`} className="group relative shrink-0">
          <Tile attachment={attachment} />
          {!disabled && (
            <button
              type="button"
              aria-label={`${attachment.name} を外す`}
              onClick={() => onRemove(index)}
              className="focus-ring absolute -top-[6px] -right-[6px] flex size-[20px] items-center justify-center rounded-full bg-foreground/70 text-background opacity-0 transition group-hover:opacity-100 hover:bg-foreground focus-visible:opacity-100"
            >
              <X className="size-[12px]" />
            </button>
          )}
        </li>
      ))}
      {Array.from({ length: loadingCount }, (_, index) => (
        <li
          key={index}
          aria-label="読み込み中"
          className="flex size-[64px] shrink-0 items-center justify-center rounded-[8px] bg-background text-muted-foreground shadow-minimal"
        >
          <Spinner />
        </li>
      ))}
    </ul>
  );
}

/** Uses `memo`, so that typing does not draw the tile again. The data URL of an image can be several megabytes long. */
const Tile = memo(function Tile({ attachment }: { attachment: FileAttachment }) {
  // `memo` compares the attachment by reference, so a changed attachment must be a new object to
  // be drawn again.
  const { type, name, mimeType, base64, thumbnailBase64 } = attachment;
  const thumbnail = thumbnailBase64 && `data:image/png;base64,${thumbnailBase64}`;
  // Only an image with content is shown from its own data and MIME type. A PDF, or an image
  // without `base64`, falls back to the PNG thumbnail, and without one there is no preview.
  const preview = type === 'image' && base64 ? `data:${mimeType};base64,${base64}` : thumbnail;
  return <AttachmentTile type={type} name={name} mimeType={mimeType} preview={preview} size="large" />;
});
