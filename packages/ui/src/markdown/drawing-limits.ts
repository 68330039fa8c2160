import type { Root } from 'hast';
import { SKIP, visit } from 'unist-util-visit';
import { isRichLanguage } from '../blocks/fenced-block.tsx';
import { readFence } from './fences.ts';

// Each block limits its own work, but a short text can contain very many blocks. So these limits hold for a whole text,
// also if it is formatted in pieces.
const MAX_ELEMENTS = 25_000;
const MAX_RICH_BLOCKS = 30;
const MAX_HIGHLIGHTED_LENGTH = 60_000;
const MAX_IMAGES = 100;

/** What the pieces of a text have used up so far. */
export interface Drawn {
  elements: number;
  richBlocks: number;
  highlighted: number;
  images: number;
}

export const NOTHING_DRAWN: Drawn = { elements: 0, richBlocks: 0, highlighted: 0, images: 0 };

export function refuseHugeTrees(tree: Root, drawn: Drawn): void {
  const count = ({ children }: Pick<Root, 'children'>) => {
    for (const child of children) {
      if (child.type !== 'element') continue;
      if (++drawn.elements > MAX_ELEMENTS) throw new Error('The text has too many elements');
      count(child);
    }
  };
  count(tree);
}

/**
 * Simplifies what exceeds the limits: rich blocks become code, code loses its colours, and images become descriptions.
 */
export function simplifySurplus(tree: Root, drawn: Drawn): void {
  visit(tree, 'element', (node) => {
    if (node.tagName === 'img' && ++drawn.images > MAX_IMAGES) {
      const value = String(node.properties.alt || node.properties.src || '').slice(0, 200);
      Object.assign(node, { tagName: 'span', properties: {}, children: [{ type: 'text', value: `${value} ` }] });
    }
    const [inner] = node.children;
    if (node.tagName !== 'pre' || inner?.type !== 'element') return undefined;
    const { code, language } = readFence(node);
    if (isRichLanguage(language) && ++drawn.richBlocks <= MAX_RICH_BLOCKS) return SKIP;
    inner.properties.dataAsCode = true;
    if (drawn.highlighted + code.length > MAX_HIGHLIGHTED_LENGTH) delete inner.properties.className;
    else drawn.highlighted += code.length;
    return SKIP;
  });
}
