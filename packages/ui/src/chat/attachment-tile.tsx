import type { AttachmentType } from '@zorva-agent/core';
import { useState } from 'react';
import { cn } from '../lib/cn.ts';
import { getFileTypeLabel } from '../lib/file-kinds.ts';
import { MarkedText } from '../ui/marked-text.tsx';
import { FileTypeIcon } from './file-type-icon.tsx';

interface Props {
  type: AttachmentType;
  name: string;
  mimeType: string;
  /** A data URL. */
  preview?: string;
  size?: keyof typeof SIZES;
}

const SIZES = {
  small: { image: 'size-[56px]', document: 'h-[56px]', page: 'h-[44px] w-[32px] rounded-[5px]' },
  large: { image: 'size-[64px]', document: 'h-[64px]', page: 'h-[48px] w-[36px] rounded-[6px]' },
};

const PICTURE = 'flex shrink-0 items-center justify-center overflow-hidden bg-background shadow-minimal';

/** Shows an attached file, in the composer as well as in a sent message. */
export function AttachmentTile({ type, name, mimeType, preview, size = 'small' }: Props) {
  const isImage = type === 'image';
  const [undrawable, setUndrawable] = useState<string>();
  const picture =
    preview && preview !== undrawable ? (
      <img
        src={preview}
        onError={() => setUndrawable(preview)}
        alt={isImage ? name : ''}
        draggable={false}
        className={cn('size-full object-cover', !isImage && 'object-top')}
      />
    ) : (
      <FileTypeIcon type={type} mimeType={mimeType} className="size-[20px]" />
    );
  if (isImage) return <span className={cn(PICTURE, SIZES[size].image, 'rounded-[8px]')}>{picture}</span>;
  return (
    <span
      className={cn(
        'flex items-center gap-2.5 rounded-[8px] bg-foreground/5 pr-3 pl-1.5 text-left',
        SIZES[size].document,
      )}
    >
      <span className={cn(PICTURE, SIZES[size].page)}>{picture}</span>
      <span className="flex max-w-[120px] min-w-0 flex-col leading-tight">
        <span title={name} className="line-clamp-2 text-[12px] font-medium break-all">
          <MarkedText text={name} />
        </span>
        <span className="text-[11px] text-muted-foreground">{getFileTypeLabel(type, mimeType, name)}</span>
      </span>
    </span>
  );
}
