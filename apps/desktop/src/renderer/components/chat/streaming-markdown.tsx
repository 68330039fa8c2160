import { Markdown, type MarkdownProps } from '@zorva-agent/ui/markdown/markdown.tsx';
import { memo, useMemo } from 'react';
import { splitIntoBlocks } from './markdown-blocks.ts';

interface StreamingMarkdownProps extends Pick<MarkdownProps, 'mode' | 'onUrlClick' | 'onFileClick'> {
  content: string;
  isStreaming: boolean;
}

const MemoizedBlock = memo(Markdown, (a, b) => a.children === b.children && a.mode === b.mode);

/** Draws Markdown that is still arriving. New text only redraws the last block. */
export function StreamingMarkdown({ content, isStreaming, ...props }: StreamingMarkdownProps) {
  const blocks = useMemo(() => (isStreaming ? splitIntoBlocks(content) : null), [content, isStreaming]);
  if (!blocks) return <Markdown {...props}>{content}</Markdown>;
  // The position can be the key of a block, because the text only grows at its end.
  return blocks.map((block, position) => (
    <MemoizedBlock key={position} className="markdown-piece" {...props}>
      {block}
    </MemoizedBlock>
  ));
}
