import { stripMarkdown } from '@zorva-agent/core/utils';
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { useMemo } from 'react';
import { ScrollArea } from '@/components/ui/scroll-area.tsx';

interface TableOfContentsProps {
  content: string;
  /** The line in which the cursor is. The first line is 1. */
  cursorLine: number;
  onHeadingClick(line: number): void;
  className?: string;
}

/** The headings of a Markdown text. The heading above the cursor is highlighted. */
export function TableOfContents({ content, cursorLine, onHeadingClick, className }: TableOfContentsProps) {
  const headings = useMemo(() => findHeadings(content), [content]);
  if (headings.length === 0) {
    return <p className={cn('p-4 text-center text-xs text-muted-foreground', className)}>No headings</p>;
  }
  const active = headings.findLast(({ line }) => line <= cursorLine);
  const topLevel = headings.reduce((top, { level }) => Math.min(top, level), 6);
  return (
    <ScrollArea className={cn('h-full', className)}>
      {headings.map(({ text, level, line }) => (
        <button
          key={line}
          type="button"
          aria-current={line === active?.line}
          onClick={() => onHeadingClick(line)}
          style={{ paddingLeft: 12 * (1 + level - topLevel) }}
          className="focus-ring block w-full rounded-md py-1.5 pr-3 text-left text-[13px] text-muted-foreground hover:bg-foreground/5 aria-[current=true]:bg-foreground/5 aria-[current=true]:font-medium aria-[current=true]:text-foreground"
        >
          <span className="line-clamp-2">{text}</span>
        </button>
      ))}
    </ScrollArea>
  );
}

function findHeadings(content: string): { text: string; level: number; line: number }[] {
  return content.split(/\r?\n/).flatMap((line, index) => {
    const [, marks, words] = /^(#{1,6})\s+(.+)$/.exec(line) ?? [];
    if (!marks || !words) return [];
    // Keeps the description of an image, which `stripMarkdown` would remove.
    const text = stripMarkdown(words.replace(/!\[([^\]]*)\]\([^)]*\)/g, '$1').replace(/~~([^~]+)~~/g, '$1'));
    return [{ text, level: marks.length, line: index + 1 }];
  });
}
