/*
 * Folds the sections of a text below their headings. The provider keeps the ids of the collapsed
 * sections, so a section is open until its id is added. Each drawn `div` looks itself up in that
 * context and stays a plain `div` if it cannot fold.
 */
import {
  Children,
  type ComponentProps,
  createContext,
  isValidElement,
  type ReactNode,
  use,
  useMemo,
  useState,
} from 'react';
import type { ExtraProps } from 'react-markdown';
import { cn } from '../lib/cn.ts';
import { toggled } from '../lib/sets.ts';
import { Chevron, Collapse } from '../ui/collapse.tsx';

export interface CollapsibleSectionsState {
  collapsedSections: ReadonlySet<string>;
  toggleSection: (id: string) => void;
  expandAll: () => void;
}

const DEEPEST_FOLDING_LEVEL = 4;
const SectionsContext = createContext<CollapsibleSectionsState | null>(null);

/** Each text that folds independently needs its own provider, because section ids are unique only within one text. */
export function CollapsibleMarkdownProvider({ children }: { children: ReactNode }) {
  const [collapsedSections, setCollapsed] = useState<ReadonlySet<string>>(() => new Set());
  // Keeps the same context value until the set changes, so a render of the provider alone does not
  // render every section again.
  const state = useMemo(
    () => ({
      collapsedSections,
      // The set must be replaced, not changed in place, because React skips the render when the
      // reference is the same.
      toggleSection: (id: string) => setCollapsed((ids) => toggled(ids, id)),
      expandAll: () => setCollapsed(new Set()),
    }),
    [collapsedSections],
  );
  return <SectionsContext value={state}>{children}</SectionsContext>;
}

export function useCollapsibleMarkdown(): CollapsibleSectionsState | null {
  return use(SectionsContext);
}

/** Draws every `div` of a text. The `div` of a heading's section can be folded. */
export function CollapsibleSection({ node, ...props }: ComponentProps<'div'> & ExtraProps) {
  const sections = useCollapsibleMarkdown();
  const { dataSectionId: id, dataHeadingLevel: level } = node?.properties ?? {};
  const [heading, ...body] = Children.toArray(props.children);
  // The body needs a real element, as line breaks between elements arrive as strings. A missing
  // level becomes NaN, which is not greater than 4, so it does not prevent folding.
  if (!sections || typeof id !== 'string' || Number(level) > DEEPEST_FOLDING_LEVEL || !body.some(isValidElement))
    return <div {...props} />;

  const isOpen = !sections.collapsedSections.has(id);
  // The button has no handler of its own. Its clicks, also those from the keyboard, bubble to the
  // row; a second handler would toggle twice.
  return (
    <div data-folds>
      <div className="group/heading relative cursor-pointer" onClick={() => sections.toggleSection(id)}>
        <button
          type="button"
          aria-label="セクションを開閉"
          aria-expanded={isOpen}
          className={cn(
            'focus-ring absolute top-1/2 -left-4 -translate-y-1/2 text-muted-foreground',
            isOpen && 'opacity-0 group-hover/heading:opacity-100 focus-visible:opacity-100',
          )}
        >
          <Chevron isOpen={isOpen} />
        </button>
        {heading}
      </div>
      <Collapse isOpen={isOpen}>{body}</Collapse>
    </div>
  );
}
