/*
 * Shows the block's text as a JSON tree with a copy button, or returns the fallback if parsing
 * gives undefined.
 */
import { useMemo } from 'react';
import { LanguageName } from '../code/code-block.tsx';
import { JsonTree } from '../code/json-tree.tsx';
import { parseJsonStructure } from '../lib/json.ts';
import { BlockFrame } from '../ui/block-frame.tsx';
import { CopyButton, SHOWN_ON_HOVER } from '../ui/buttons.tsx';
import type { RichBlockProps } from './rich-block-props.ts';

export function MarkdownJsonBlock({ code, fallback }: RichBlockProps) {
  const data = useMemo(() => parseJsonStructure(code), [code]);
  // Compares with undefined, because a plain truth test would also turn away a result such as
  // `null` or `0`.
  if (data === undefined) return fallback;
  return (
    <BlockFrame
      title={<LanguageName name="json" />}
      actions={<CopyButton content={code} title="Copy JSON" className={SHOWN_ON_HOVER} />}
    >
      <div className="overflow-x-auto px-3 py-2.5">
        <JsonTree data={data} depth={2} />
      </div>
    </BlockFrame>
  );
}
