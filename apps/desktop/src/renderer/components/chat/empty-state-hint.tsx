import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useState } from 'react';
import { t } from '@/i18n/index.ts';

const PLACEHOLDER = /\{((?:source|file|folder|skill)(?::[^}]+)?)\}/;

const templates = () => t((texts) => texts.emptyHint.hints);

export const getHintCount = (): number => templates().length;

export const getHintTemplate = (index: number): string => templates()[index % getHintCount()] ?? '';

/** Suggests a task for the agent. Without an index, it chooses one at random. */
export function EmptyStateHint({ hintIndex, className }: { hintIndex?: number; className?: string }) {
  const [anyIndex] = useState(() => Math.floor(Math.random() * getHintCount()));
  // `split` returns the texts at even positions, and the placeholders between them at odd ones.
  const pieces = getHintTemplate(hintIndex ?? anyIndex).split(PLACEHOLDER);
  return (
    <p
      className={cn(
        'mx-auto max-w-[448px] text-center text-[20px] leading-relaxed font-bold tracking-tight select-none',
        className,
      )}
    >
      {pieces.map((piece, index) =>
        index % 2 === 0 ? (
          piece
        ) : (
          <span
            key={index}
            className="m-[2px] inline-block rounded-[8px] bg-foreground/5 py-[2px] pr-[10px] pl-[8px] text-foreground/40 shadow-minimal"
          >
            {piece.slice(piece.indexOf(':') + 1)}
          </span>
        ),
      )}
    </p>
  );
}
