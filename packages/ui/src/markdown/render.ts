import type { Root as HtmlRoot } from 'hast';
import type { Root } from 'mdast';
import type { Extension } from 'micromark-util-types';
import type { ReactElement } from 'react';
import parseToElements, { type Components, defaultUrlTransform } from 'react-markdown';
import rehypeRaw from 'rehype-raw';
import rehypeSanitize from 'rehype-sanitize';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import type { PluggableList, Processor } from 'unified';
import { type Drawn, refuseHugeTrees, simplifySurplus } from './drawing-limits.ts';
import { boundedSyntax, refuseHugeReferences, refuseHugeTables } from './limits.ts';
import {
  headingSectionsTransform,
  keepBareTargetsWhole,
  linkBareTargets,
  markUnfinishedDiagrams,
  SANITIZER_SCHEMA,
  showOtherTagsAsText,
} from './transforms.ts';

/**
 * Disables the parser's own links for addresses in plain text, because such a link would include the Japanese words
 * that follow the address.
 */
const BARE_LINK_SYNTAX = ['protocolAutolink', 'wwwAutolink', 'emailAutolink'];
const HTML_SYNTAX = ['htmlFlow', 'htmlText'];

export interface RenderOptions {
  allowsHtml: boolean;
  hasSections: boolean;
  /** The time, as in `performance.now()`, at which the parser gives up. */
  deadline: number;
  /** Counts what is drawn. */
  drawn: Drawn;
}

/** Throws for a text that is nested too deeply or takes too long. */
export function renderMarkdown(
  text: string,
  components: Components,
  { allowsHtml, hasSections, deadline, drawn }: RenderOptions,
): ReactElement {
  const disabled: Extension = {
    disable: { null: allowsHtml ? BARE_LINK_SYNTAX : [...BARE_LINK_SYNTAX, ...HTML_SYNTAX] },
  };
  function ownSyntax(this: Processor) {
    const data: object & { micromarkExtensions?: Extension[] } = this.data();
    (data.micromarkExtensions ??= []).push(disabled, boundedSyntax(deadline));
    return (tree: Root) => {
      refuseHugeTables(tree);
      refuseHugeReferences(tree);
      keepBareTargetsWhole(tree, text);
      showOtherTagsAsText(tree);
      markUnfinishedDiagrams(tree, text);
    };
  }
  const rehypePlugins: PluggableList = [
    [rehypeSanitize, SANITIZER_SCHEMA],
    () => linkBareTargets,
    () => (tree: HtmlRoot) => refuseHugeTrees(tree, drawn),
    () => (tree: HtmlRoot) => simplifySurplus(tree, drawn),
  ];
  if (allowsHtml && text.includes('<')) rehypePlugins.unshift(rehypeRaw);
  if (hasSections) rehypePlugins.push(() => headingSectionsTransform);

  return parseToElements({
    children: text,
    components,
    // Only two tildes mean strikethrough, because single ones are common in ranges and paths, such as "3~5" and "~/a".
    remarkPlugins: [[remarkGfm, { singleTilde: false }], remarkCjkFriendly, ownSyntax],
    // No prefix for ids here, because the sanitizer already adds one.
    remarkRehypeOptions: { clobberPrefix: '' },
    rehypePlugins,
    urlTransform: (url, attribute) =>
      attribute === 'src' && /^(data:image\/|file:\/\/\/)/i.test(url) ? url : defaultUrlTransform(url),
  });
}
