import type { AttachmentType } from '@zorva-agent/core';
import { File, Image } from 'lucide-react';
import { cn } from '../lib/cn.ts';
import { isCodeMimeType } from '../lib/file-kinds.ts';

const COLORS: Partial<Record<AttachmentType, string>> = { pdf: 'text-destructive', office: 'text-accent' };

export function FileTypeIcon({
  type,
  mimeType,
  className,
}: {
  type: AttachmentType;
  mimeType: string;
  className?: string;
}) {
  if (type === 'image') return <Image className={cn('size-[16px] text-accent', className)} />;
  const color = isCodeMimeType(mimeType) ? 'text-success' : (COLORS[type] ?? 'text-muted-foreground');
  return <File className={cn('size-[16px]', color, className)} />;
}
