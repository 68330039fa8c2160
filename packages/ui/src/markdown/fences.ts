import type { Element, ElementContent } from 'hast';

/**
 * Reads the content of a `pre` element. If `isAsCode` is true, the caller shows plain code, even if there is a rich
 * block for the language.
 */
export function readFence(pre: Element): { code: string; language?: string; isAsCode: boolean } {
  const [inner] = pre.children;
  const { className, dataAsCode } = inner?.type === 'element' ? inner.properties : {};
  return {
    code: textOf(pre).replace(/\n$/, ''),
    language: /language-([\w-]+)/.exec(String(className))?.[1],
    isAsCode: dataAsCode !== undefined,
  };
}

function textOf(node: ElementContent): string {
  if (node.type === 'text') return node.value;
  return node.type === 'element' ? node.children.map(textOf).join('') : '';
}
