import type { Element, ElementContent, Root as HtmlRoot, RootContent as HtmlContent } from 'hast';
import type { Nodes, Root, RootContent } from 'mdast';
import { defaultSchema, type Options as Schema } from 'rehype-sanitize';
import { detectLinks } from './links.ts';

/**
 * The HTML tags that a text may contain. `picture` and `source` are not allowed, because their images would load
 * without a click.
 */
const KEPT_TAGS = (defaultSchema.tagNames ?? []).filter((name) => name !== 'picture' && name !== 'source');

export const SANITIZER_SCHEMA: Schema = {
  ...defaultSchema,
  tagNames: KEPT_TAGS,
  attributes: { ...defaultSchema.attributes, code: [...(defaultSchema.attributes?.code ?? []), 'dataAsCode'] },
  protocols: { ...defaultSchema.protocols, src: ['http', 'https', 'data', 'file'] },
};

/** Matches tags only in lower case, because the "<B>" in "Promise<B>" is a type parameter and not a tag. */
const KEPT_TAG = `(?:/?(?:${KEPT_TAGS.join('|')})[\\s/>]|!--[\\s\\S]{0,2000}?-->)`;
const ANY_KEPT_TAG = new RegExp(`<${KEPT_TAG}`);
const OTHER_TAGS = new RegExp(`<(?!${KEPT_TAG})`, 'g');

/**
 * The attributes of these tags are removed. If such a tag is never closed, the HTML parser opens it again in every
 * later block. It opens at most three identical tags again, but any number of tags with different attributes.
 */
const REOPENED_TAGS = /<(b|code|em|i|s|strike|strong|tt)[\s/][^>]*>?/g;
const MAX_RAW_TAGS = 5000;

const BLOCK_PARENTS = ['root', 'blockquote', 'listItem', 'footnoteDefinition'];

/** Shows a tag as it was written if the sanitizer would remove it. */
export function showOtherTagsAsText(tree: Root): void {
  let tags = 0;
  replaceNodes(tree, (node, parent) => {
    if (node.type !== 'html') return [node];
    tags += node.value.split('<').length - 1;
    if (tags <= MAX_RAW_TAGS && ANY_KEPT_TAG.test(node.value))
      return [{ ...node, value: node.value.replace(OTHER_TAGS, '&lt;').replace(REOPENED_TAGS, '<$1>') }];
    const text = { type: 'text', value: node.value } as const;
    if (!BLOCK_PARENTS.includes(parent.type)) return [text];
    const lines = node.value.split('\n').flatMap((value) => [{ type: 'break' } as const, { ...text, value }]);
    return [{ type: 'paragraph', children: lines.slice(1) }];
  });
}

/**
 * Removes emphasis from inside bare addresses and paths, so that `linkBareTargets` finds them whole. An example is
 * "/src/__init__.py".
 */
export function keepBareTargetsWhole(tree: Root, source: string): void {
  let isInTarget: Uint8Array | undefined;
  replaceNodes(tree, (node) => {
    const start = node.position?.start.offset;
    // A link without a position is a bare address that the parser has linked by itself. Only its text is kept, because
    // `linkBareTargets` looks for bare addresses later.
    if (node.type === 'link' && start === undefined) return node.children;
    if ((node.type !== 'strong' && node.type !== 'emphasis') || start === undefined || source[start] !== '_')
      return [node];
    isInTarget ??= detectLinks(source).reduce(
      (marks, link) => marks.fill(1, link.start + 1, link.end),
      new Uint8Array(source.length),
    );
    const mark = { type: 'text', value: node.type === 'strong' ? '__' : '_' } as const;
    return isInTarget[start] ? [mark, ...node.children, mark] : [node];
  });
}

/**
 * Shows a diagram as code until its fence is closed. An unfinished diagram could mislead, and would be laid out again
 * for every new line.
 */
export function markUnfinishedDiagrams(tree: Root, source: string): void {
  if (!source.includes('mermaid')) return;
  replaceNodes(tree, (node) => {
    if (node.type !== 'code' || node.lang !== 'mermaid') return [node];
    const written = source.slice(node.position?.start.offset, node.position?.end.offset).trimEnd();
    const isClosed = /^[\s>]*(?:`{3,}|~{3,})$/.test(written.slice(written.lastIndexOf('\n') + 1));
    return [isClosed ? node : { ...node, data: { hProperties: { dataAsCode: true } } }];
  });
}

/**
 * Turns web addresses and file paths in plain text into links. It runs after the parser, so that it can leave out code
 * and existing links.
 */
export function linkBareTargets(parent: HtmlRoot | Element): void {
  parent.children = joinTexts(parent.children).flatMap((node) => {
    if (node.type === 'text') return withLinks(node.value);
    if (node.type === 'element' && !['a', 'code', 'pre'].includes(node.tagName)) linkBareTargets(node);
    return [node];
  });
}

/** Puts each heading into a container, with everything up to the next heading of the same or a higher level. */
export function headingSectionsTransform(tree: HtmlRoot): void {
  const nodes = joinTexts(tree.children);
  const open: { level: number; section: Element }[] = [];
  let count = 0;
  tree.children = [];
  for (const node of nodes) {
    const level = node.type === 'element' ? Number(/^h([1-6])$/.exec(node.tagName)?.[1] ?? 0) : 0;
    while (level > 0 && (open.at(-1)?.level ?? 0) >= level) open.pop();
    const { children } = open.at(-1)?.section ?? tree;
    const properties = { dataSectionId: `section-${count + 1}`, dataHeadingLevel: level };
    const section: Element = { type: 'element', tagName: 'div', properties, children: [node] };
    children.push(level > 0 ? section : node);
    if (level === 0) continue;
    open.push({ level, section });
    count++;
  }
}

function withLinks(text: string): ElementContent[] {
  const nodes: ElementContent[] = [];
  let position = 0;
  for (const { start, end, url, text: value } of detectLinks(text)) {
    nodes.push(
      { type: 'text', value: text.slice(position, start) },
      { type: 'element', tagName: 'a', properties: { href: url }, children: [{ type: 'text', value }] },
    );
    position = end;
  }
  return [...nodes, { type: 'text', value: text.slice(position) }];
}

function joinTexts(nodes: HtmlContent[]): ElementContent[] {
  const joined: ElementContent[] = [];
  for (const node of nodes) {
    const last = joined.at(-1);
    if (node.type === 'text' && last?.type === 'text') last.value += node.value;
    else if (node.type === 'text' || node.type === 'element') joined.push({ ...node });
  }
  return joined;
}

function replaceNodes(parent: Nodes, replace: (node: RootContent, parent: Nodes) => RootContent[]): void {
  if (!('children' in parent)) return;
  for (const child of parent.children) replaceNodes(child, replace);
  Object.assign(parent, { children: parent.children.flatMap((child) => replace(child, parent)) });
}
