import type { ContentBadge } from '@zorva-agent/core';
import { FileCode, FileText, FolderOpen, Globe, Settings, Slash, Sparkle } from 'lucide-react';
import type { ComponentProps } from 'react';
import { cn } from '../lib/cn.ts';
import { isCodeFile } from '../lib/file-kinds.ts';
import { DataIcon } from './icons.tsx';
import { MarkedText } from './marked-text.tsx';

interface ChipContent {
  kind: ContentBadge['type'];
  label: string;
  /** An image's address, or "emoji:" and an emoji. Without it, the chip shows an icon for its kind. */
  icon?: string;
}

const GLYPHS = { skill: Sparkle, source: Globe, context: Settings, command: Slash };

/** A mention in a text. It looks the same in the composer and in a sent message. */
export function Chip({ kind, label, icon, className, children, ...props }: ChipContent & ComponentProps<'span'>) {
  return (
    <span
      className={cn(
        'relative -top-px mx-0.5 inline-flex h-[22px] max-w-full items-center gap-1 rounded-[5px] bg-background px-1.5 align-middle text-[12px] whitespace-nowrap shadow-minimal',
        kind === 'context' ? 'text-muted-foreground' : 'text-foreground',
        className,
      )}
      {...props}
    >
      <ChipIcon kind={kind} label={label} icon={icon} />
      <span className="max-w-[200px] truncate">
        <MarkedText text={label} />
      </span>
      {children}
    </span>
  );
}

function ChipIcon({ kind, label, icon }: ChipContent) {
  if (kind === 'file' || kind === 'folder') {
    const Icon = kind === 'folder' ? FolderOpen : isCodeFile(label) ? FileCode : FileText;
    return <Icon className="size-[12px] shrink-0 text-muted-foreground" />;
  }
  const Glyph = GLYPHS[kind] ?? Globe;
  const glyph = <Glyph className="size-[12px] shrink-0 rounded-[2px] bg-foreground/5 p-px text-foreground/50" />;
  return icon ? <DataIcon icon={icon} fallback={glyph} /> : glyph;
}
