/*
 * Defines the entries for Markdown rendering: the full renderer, code blocks, inline code and the
 * two kinds of table block. The first three pass their samples straight to the component. The
 * tables share tableEntry, which turns table objects into JSON text and hands them to the same
 * FencedBlock with a different language.
 */
import { FencedBlock } from '@zorva-agent/ui/blocks/fenced-block.tsx';
import { CodeBlock, InlineCode } from '@zorva-agent/ui/code/code-block.tsx';
import { CollapsibleMarkdownProvider } from '@zorva-agent/ui/markdown/collapsible-sections.tsx';
import { Markdown } from '@zorva-agent/ui/markdown/markdown.tsx';
import type { TableKind } from '@zorva-agent/ui/table/table-data.ts';
import type { ReactNode } from 'react';
import { logs } from '../log.ts';
import { asJson, packageManifest } from '../samples/json.ts';
import { itemSheet, keyTable, revenueSheet, salesTable, shortened } from '../samples/tables.ts';
import codeBlocks from '../samples/texts/code-blocks.md?raw';
import elements from '../samples/texts/elements.md?raw';
import todosCode from '../samples/texts/use-todos.ts.txt?raw';
import usersCode from '../samples/texts/users.py.txt?raw';
import { PaddedWrapper } from '../wrappers.tsx';
import { defineEntry, select, text, textarea, toggle } from './define-entry.ts';

/**
 * Used by both the Markdown and the CodeBlock entries, so a mode added here is offered in both.
 * Their defaults, minimal and full, must remain keys of this map.
 */
const MODES = { terminal: 'Terminal', minimal: 'Minimal', full: 'Full' };
/**
 * The keys are the values passed as the language prop, and the names are only shown in the
 * control.
 */
const LANGUAGES = {
  typescript: 'TypeScript',
  javascript: 'JavaScript',
  python: 'Python',
  json: 'JSON',
  bash: 'Bash',
  text: 'Plain Text',
};
/**
 * Each key becomes a variant's name and each value its children, so Variable shows sessionCount.
 */
const INLINE_SAMPLES = {
  Variable: 'sessionCount',
  Function: 'handleClick()',
  Type: 'Api.Page<Session>',
  Path: 'src/auth/tokens.ts',
};

/**
 * The code samples are trimmed because a text file's final line break would otherwise show as an
 * empty last line. tableEntry is called while this array is being built, which works only because
 * it is a hoisted function declaration; as a const below, it would throw at load.
 */
export const markdownComponents = [
  defineEntry({
    id: 'markdown',
    name: 'Markdown',
    category: 'Markdown',
    description: 'Customizable markdown renderer with three render modes: terminal, minimal, full',
    component: Markdown,
    wrapper: CollapsibleWrapper,
    layout: 'top',
    props: {
      children: textarea(elements, 'Markdown content to render', { rows: 10 }),
      mode: select('minimal', 'Render mode controlling formatting level', MODES),
      collapsible: toggle(false, 'Enable collapsible headings'),
    },
    // The two handlers get different texts, so the log tells a clicked link from a clicked file.
    mockData: () => ({ onUrlClick: logs('URL clicked:'), onFileClick: logs('File clicked:') }),
    variants: [
      { name: 'Terminal', props: { mode: 'terminal' } },
      { name: 'Minimal', props: { mode: 'minimal' } },
      { name: 'Full', props: { mode: 'full' } },
      { name: 'Code Heavy', props: { children: codeBlocks } },
      { name: 'Collapsible', props: { mode: 'full', collapsible: true } },
    ],
  }),
  defineEntry({
    id: 'code-block',
    name: 'CodeBlock',
    category: 'Markdown',
    description: 'Syntax highlighted code block using Shiki with copy button',
    component: CodeBlock,
    wrapper: PaddedWrapper,
    props: {
      code: textarea(todosCode.trimEnd(), 'Code to display', { rows: 8 }),
      language: select('typescript', 'Programming language for syntax highlighting', LANGUAGES),
      mode: select('full', 'Render mode', MODES),
    },
    variants: [
      { name: 'TypeScript Full', props: { mode: 'full' } },
      { name: 'TypeScript Minimal', props: { mode: 'minimal' } },
      { name: 'Python', props: { code: usersCode.trimEnd(), language: 'python' } },
      { name: 'JSON', props: { code: packageManifest, language: 'json' } },
    ],
  }),
  defineEntry({
    id: 'inline-code',
    name: 'InlineCode',
    category: 'Markdown',
    description: 'Styled inline code span with subtle background and border',
    component: InlineCode,
    props: { children: text('const x = 42', 'Code text') },
    variants: Object.entries(INLINE_SAMPLES).map(([name, children]) => ({ name, props: { children } })),
  }),
  tableEntry('datatable', 'MarkdownDatatableBlock', 'Interactive data table with sorting', salesTable, {
    'Sales Data': shortened(salesTable, 'units'),
    'Boolean & Badge Types': keyTable,
  }),
  tableEntry(
    'spreadsheet',
    'MarkdownSpreadsheetBlock',
    'Excel-style grid with column letters and row numbers',
    revenueSheet,
    { 'Revenue Sheet': shortened(revenueSheet, 'total'), 'Simple Sheet (No Filename)': itemSheet },
  ),
];

/**
 * Defines an entry that shows a table. The component receives the table as JSON text, as it does in a conversation. One
 * variant has invalid JSON, to show what the user sees in this case.
 */
function tableEntry(kind: TableKind, name: string, summary: string, table: object, others: Record<string, object>) {
  // kind appears in the id, the description and the language, so "datatable" gives the id
  // "datatable-block". The invalid sample has an unquoted key and no closing brace, which makes
  // JSON.parse throw.
  return defineEntry({
    id: `${kind}-block`,
    name,
    category: 'Markdown',
    description: `${summary} for \`\`\`${kind} code blocks`,
    component: FencedBlock,
    wrapper: PaddedWrapper,
    props: { code: textarea(asJson(table), 'JSON string with columns and rows', { rows: 12 }) },
    // Tells FencedBlock which kind of block the code belongs to. It has no control, since the JSON
    // would not suit another language.
    mockData: () => ({ language: kind }),
    variants: [
      ...Object.entries(others).map(([variant, other]) => ({ name: variant, props: { code: JSON.stringify(other) } })),
      { name: 'Invalid JSON (Fallback)', props: { code: '{ invalid json here' } },
    ],
  });
}

/**
 * The provider has to surround the rendered Markdown, as a React context reaches only the
 * components below it. It is there even while collapsible is off, so switching that control does
 * not change the tree around the Markdown.
 */
function CollapsibleWrapper({ children }: { children: ReactNode }) {
  return (
    <PaddedWrapper>
      <div className="text-sm">
        <CollapsibleMarkdownProvider>{children}</CollapsibleMarkdownProvider>
      </div>
    </PaddedWrapper>
  );
}
