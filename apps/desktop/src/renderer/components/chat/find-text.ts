import { escapeRegex } from '@zorva-agent/shared/utils/escape-regex';

/** Creates a pattern that finds the query in any letter case. Returns null for a blank query. */
export function searchPattern(query: string): RegExp | null {
  return query.trim() ? new RegExp(escapeRegex(query), 'giu') : null;
}

export function countOccurrences(text: string, pattern: RegExp): number {
  return text.match(pattern)?.length ?? 0;
}

/**
 * Finds the pattern in the visible text of an element, even if only a part of a match is bold or a link. It does not
 * change the document.
 */
export function findRanges(element: Element, pattern: RegExp): Range[] {
  const nodes = searchableNodes(element);
  let index = 0;
  let nodeStart = 0;
  // Matches are in order, so one pass over the nodes finds the positions of all matches.
  const locate = (offset: number, isEnd: boolean): [Node, number] => {
    for (let node = nodes[index]; node; node = nodes[++index]) {
      if (offset < nodeStart + node.length + Number(isEnd)) return [node, offset - nodeStart];
      nodeStart += node.length;
    }
    return [element, element.childNodes.length];
  };
  const text = nodes.map((node) => node.data).join('');
  return Array.from(text.matchAll(pattern), (match) => {
    const range = new Range();
    range.setStart(...locate(match.index, false));
    range.setEnd(...locate(match.index + match[0].length, true));
    return range;
  });
}

function searchableNodes(element: Element): Text[] {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_TEXT, (node) =>
    node instanceof Element && node.matches('script, style, [data-search-exclude="true"]')
      ? NodeFilter.FILTER_REJECT
      : NodeFilter.FILTER_ACCEPT,
  );
  const nodes: Text[] = [];
  while (walker.nextNode()) if (walker.currentNode instanceof Text) nodes.push(walker.currentNode);
  return nodes;
}
