import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useEffect, useState } from 'react';

const FADE_MS = 300;
/**
 * If the user presses no key and does not move the pointer for this long, the texts stop changing. Probably nobody sees
 * them then, and each change makes the browser draw about forty frames.
 */
const ATTENTION_MS = 20_000;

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
    let lastUse = Date.now();
    const noteUse = () => (lastUse = Date.now());
    const listening = new AbortController();
    for (const type of ['pointermove', 'keydown']) {
      window.addEventListener(type, noteUse, { capture: true, signal: listening.signal });
    }
    const rotation = setInterval(() => {
      if (Date.now() - lastUse > ATTENTION_MS) return;
      setIsFading(true);
      fade = window.setTimeout(() => {
        setTurn((last) => last + 1);
        setIsFading(false);
      }, FADE_MS);
    }, intervalMs);
    return () => {
      listening.abort();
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
