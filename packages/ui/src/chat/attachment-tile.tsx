import type { AttachmentType } from '@zorva-agent/core';
import { useState } from 'react';
import { cn } from '../lib/cn.ts';
import { getFileTypeLabel } from '../lib/file-kinds.ts';
import { FileTypeIcon } from './file-type-icon.tsx';

interface Props {
  type: AttachmentType;
  name: string;
  mimeType: string;
  /** A data URL. */
  preview?: string;
  className?: string;
}

const PICTURE = 'flex shrink-0 items-center justify-center overflow-hidden bg-background shadow-minimal';

/** Shows an attached file, in the composer as well as in a sent message. */
export function AttachmentTile({ type, name, mimeType, preview, className }: Props) {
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
  if (isImage) return <span className={cn(PICTURE, 'size-[56px] rounded-[8px]', className)}>{picture}</span>;
  return (
    <span
      className={cn(
        'flex h-[56px] items-center gap-2.5 rounded-[8px] bg-foreground/5 pr-3 pl-1.5 text-left',
        className,
      )}
    >
      <span className={cn(PICTURE, 'h-[44px] w-[32px] rounded-[5px]')}>{picture}</span>
      <span className="flex max-w-[120px] min-w-0 flex-col leading-tight">
        <span title={name} className="line-clamp-2 text-[12px] font-medium break-all">
          {name}
        </span>
        <span className="text-[11px] text-muted-foreground">{getFileTypeLabel(type, mimeType, name)}</span>
      </span>
    </span>
  );
}
