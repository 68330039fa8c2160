import type { Element, ElementContent } from 'hast';

/** What a `pre` element holds. `isAsCode` keeps it from becoming the rich block that its language names. */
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
