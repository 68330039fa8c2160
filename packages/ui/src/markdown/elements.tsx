import { type ComponentProps, type MouseEvent, use } from 'react';
import type { Components, ExtraProps } from 'react-markdown';
import { FencedBlock } from '../blocks/fenced-block.tsx';
import { CodeBlock, InlineCode } from '../code/code-block.tsx';
import { MarkdownContext } from '../context/markdown.ts';
import { decodeTarget, describeTarget } from '../lib/decode-target.ts';
import { CollapsibleSection } from './collapsible-sections.tsx';
import { readFence } from './fences.ts';
import { filePathOf } from './links.ts';
import { MarkdownImage } from './markdown-image.tsx';

/**
 * The components that draw the elements of a text. All texts share this one object, because React would mount every
 * table and frame again if the object changed. All other elements are styled in styles.css.
 */
export const MARKDOWN_ELEMENTS: Components = {
  a: Link,
  img: MarkdownImage,
  pre: Preformatted,
  code: Code,
  table: Table,
  div: CollapsibleSection,
  input: TaskMark,
};

function Link({ node: _node, href = '', ...props }: ComponentProps<'a'> & ExtraProps) {
  const { onUrlClick, onFileClick } = use(MarkdownContext);
  const open = (event: MouseEvent<HTMLElement>) => {
    event.preventDefault();
    if (!href || event.button > 1) return;
    const path = filePathOf(href);
    if (href.startsWith('#')) {
      const id = CSS.escape(`user-content-${decodeTarget(href.slice(1))}`);
      event.currentTarget.closest('.markdown')?.querySelector(`#${id}`)?.scrollIntoView({ block: 'nearest' });
    } else if (path && onFileClick) onFileClick(path);
    else onUrlClick?.(href);
  };
  return <a {...props} href={href} title={describeTarget(href)} onClick={open} onAuxClick={open} />;
}

function Preformatted({ node }: ExtraProps) {
  const { mode } = use(MarkdownContext);
  if (!node) return null;
  const { code, language, isAsCode } = readFence(node);
  return (
    <div className="markdown-block">
      {mode === 'terminal' ? (
        <CodeBlock code={code} mode="terminal" />
      ) : isAsCode ? (
        <CodeBlock code={code} language={language} />
      ) : (
        <FencedBlock code={code} language={language} />
      )}
    </div>
  );
}

function Code({ children }: ComponentProps<'code'>) {
  return use(MarkdownContext).mode === 'terminal' ? <code>{children}</code> : <InlineCode>{children}</InlineCode>;
}

/**
 * Draws every `input` of a text as the mark of a task list, because the sanitizer turns all inputs into disabled
 * checkboxes.
 */
function TaskMark({ checked = false }: ComponentProps<'input'>) {
  return <input type="checkbox" disabled checked={checked} aria-label={checked ? '完了' : '未完了'} />;
}

function Table({ children }: ComponentProps<'table'>) {
  return (
    <div className="markdown-table">
      <table>{children}</table>
    </div>
  );
}
