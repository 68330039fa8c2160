import { type ComponentType, lazy, memo, Suspense } from 'react';
import { CodeBlock } from '../code/code-block.tsx';
import { ErrorBoundary } from '../ui/error-boundary.tsx';
import { DiagramPlaceholder } from './diagram-placeholder.tsx';
import { MarkdownHtmlBlock, MarkdownPdfBlock } from './preview-blocks.tsx';
import type { RichBlockProps } from './rich-block-props.ts';
import { MarkdownDatatableBlock, MarkdownSpreadsheetBlock } from './table-blocks.tsx';

interface RichBlock {
  name: string;
  Block: ComponentType<RichBlockProps>;
  /** The language of the block's content, used to highlight it as code. */
  language: string;
  /** Shown in place of the code while the block loads. */
  Placeholder?: ComponentType<{ code: string }>;
}

const MarkdownDiffBlock = lazy(async () => ({ default: (await import('./diff-block.tsx')).MarkdownDiffBlock }));
const MarkdownJsonBlock = lazy(async () => ({ default: (await import('./json-block.tsx')).MarkdownJsonBlock }));
const MarkdownMermaidBlock = lazy(async () => ({
  default: (await import('./mermaid-block.tsx')).MarkdownMermaidBlock,
}));

/**
 * The languages of code blocks that are shown in a special way, such as a table for "datatable". Agents are instructed
 * to use exactly these names. Every other language is shown as code.
 */
const RICH_BLOCKS = new Map<string | undefined, RichBlock>([
  ['diff', { name: 'MarkdownDiffBlock', Block: MarkdownDiffBlock, language: 'diff' }],
  ['json', { name: 'MarkdownJsonBlock', Block: MarkdownJsonBlock, language: 'json' }],
  ['datatable', { name: 'MarkdownDatatableBlock', Block: MarkdownDatatableBlock, language: 'json' }],
  ['spreadsheet', { name: 'MarkdownSpreadsheetBlock', Block: MarkdownSpreadsheetBlock, language: 'json' }],
  ['html-preview', { name: 'MarkdownHtmlBlock', Block: MarkdownHtmlBlock, language: 'json' }],
  ['pdf-preview', { name: 'MarkdownPdfBlock', Block: MarkdownPdfBlock, language: 'json' }],
  [
    'mermaid',
    {
      name: 'MarkdownMermaidBlock',
      Block: MarkdownMermaidBlock,
      language: 'mermaid',
      Placeholder: DiagramPlaceholder,
    },
  ],
]);

export function isRichLanguage(language?: string): boolean {
  return RICH_BLOCKS.has(language);
}

export const FencedBlock = memo(function FencedBlock({ code, language }: { code: string; language?: string }) {
  const rich = RICH_BLOCKS.get(language);
  const fallback = <CodeBlock code={code} language={rich?.language ?? language} />;
  if (!rich) return fallback;
  return (
    <ErrorBoundary name={rich.name} resetKey={code} fallback={fallback}>
      <Suspense fallback={rich.Placeholder ? <rich.Placeholder code={code} /> : fallback}>
        <rich.Block code={code} fallback={fallback} />
      </Suspense>
    </ErrorBoundary>
  );
});
