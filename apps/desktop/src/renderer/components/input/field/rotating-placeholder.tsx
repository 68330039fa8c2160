import { useEffect, useState } from 'react';
import { cn } from '@zorva-agent/ui/lib/cn.ts';

const FADE_MS = 300;

interface RotatingPlaceholderProps {
  placeholders: readonly string[];
  intervalMs?: number;
  className?: string;
}

export function RotatingPlaceholder({ placeholders, intervalMs = 5000, className }: RotatingPlaceholderProps) {
  const [turn, setTurn] = useState(0);
  const [isFading, setIsFading] = useState(false);
  const count = placeholders.length;

  useEffect(() => {
    if (count < 2) return;
    let fade: number | undefined;
    const rotation = setInterval(() => {
      setIsFading(true);
      fade = window.setTimeout(() => {
        setTurn((last) => last + 1);
        setIsFading(false);
      }, FADE_MS);
    }, intervalMs);
    return () => {
      clearInterval(rotation);
      clearTimeout(fade);
    };
  }, [count, intervalMs]);

  return (
    <div
      aria-hidden
      data-slot="placeholder"
      className={cn(
        className,
        'pointer-events-none absolute inset-0 overflow-hidden text-muted-foreground transition-opacity duration-300 ease-in-out select-none',
        isFading && 'opacity-0',
      )}
    >
      {placeholders[turn % count]}
    </div>
  );
}
