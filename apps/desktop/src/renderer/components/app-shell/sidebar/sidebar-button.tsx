/*
 * Draws one row of the sidebar and the copy of it that is dragged, and finds a row's element by
 * its id. A row compares its id with three shared atoms to learn whether it is current, focused or
 * being edited, and writes the focus atom when it gets the focus. Clicking runs the link's own
 * action or, if it has none, expands or collapses the section. The count is read in a component of
 * its own, so a new number does not redraw the rest of the row.
 */
import { cn } from '@zorva-agent/ui/lib/cn.ts';
import { atom, useAtomValue, type Atom } from 'jotai';
import { ChevronRight } from 'lucide-react';
import { useMemo, type ComponentProps, type MouseEvent } from 'react';
import { store } from '@/atoms/store.ts';
import { sidebarCountsAtom } from './sidebar-counts.ts';
import { editedRowIdAtom } from './sidebar-edit-popover.tsx';
import type { LinkItem } from './sidebar-model.tsx';
import { currentRowIdAtom, focusedSidebarItemIdAtom, toggleExpanded } from './sidebar-state.ts';

/**
 * Shared by the real row and its dragged copy, so both have the same shape. The name `group/row`
 * is what the `group-hover/row` and similar classes inside the row refer to.
 */
const ROW =
  'group/row flex w-full items-center gap-2 rounded-[6px] px-2 text-left text-[13px] leading-[19px] ring-ring outline-none ring-inset select-none focus-visible:ring-1';

interface SidebarButtonProps extends ComponentProps<'button'> {
  link: LinkItem;
  /** Absent if the row is not a section. */
  isExpanded?: boolean;
}

/**
 * The other props are spread first, so the row's own attributes and click handler win over those
 * of a wrapper. A wrapper's `data-state` still gets through, and the styles for an open menu rely
 * on it.
 */
export function SidebarButton({ link, isExpanded, className, ...props }: SidebarButtonProps) {
  const { id } = link;
  const isCurrent = useNames(currentRowIdAtom, id);
  const isFocused = useNames(focusedSidebarItemIdAtom, id);
  const isEdited = useNames(editedRowIdAtom, id);
  const toggle = (event: MouseEvent) => {
    // The arrow is inside the button, so its click would also reach the button's handler. In a row
    // with its own action, that would open the view as well. In a row without one, toggle would
    // run twice and the section would end up as it was.
    event.stopPropagation();
    toggleExpanded(id);
  };
  // Just the row named by the focus atom has tabIndex 0, so Tab stops once in the sidebar instead
  // of at each row. Focusing a row, by pointer or by code, moves that stop to it.
  return (
    <button
      {...props}
      type="button"
      tabIndex={isFocused ? 0 : -1}
      aria-current={isCurrent ? 'page' : undefined}
      aria-expanded={isExpanded}
      data-row-id={id}
      data-focused={isFocused}
      data-edit-active={isEdited || undefined}
      data-tutorial={link.dataTutorial}
      onClick={link.onClick ?? toggle}
      onFocus={() => store.set(focusedSidebarItemIdAtom, id)}
      className={cn(
        ROW,
        // Rows that are not visible are not painted. Without this, the browser would paint a long tree again for every
        // new count.
        '[contain-intrinsic-block-size:auto_19px] [content-visibility:auto]',
        link.compact ? 'py-[3px]' : 'py-[5px]',
        isCurrent
          ? 'bg-foreground/7'
          : 'hover:bg-foreground/4 data-edit-active:bg-foreground/4 data-[state=open]:bg-foreground/4',
        className,
      )}
    >
      <span className="relative shrink-0">
        <RowIcon
          link={link}
          className={cn(
            link.items && 'transition-opacity duration-150 group-hover/row:opacity-0 group-focus-visible/row:opacity-0',
          )}
        />
        {link.items && (
          <span
            aria-hidden
            data-no-dnd="true"
            onClick={toggle}
            className="absolute -inset-[5px] flex cursor-pointer items-center justify-center text-muted-foreground opacity-0 transition-opacity duration-150 group-hover/row:opacity-100 group-focus-visible/row:opacity-100"
          >
            <ChevronRight className={cn('size-[14px] transition-transform duration-200', isExpanded && 'rotate-90')} />
          </span>
        )}
      </span>
      <span className="min-w-0 flex-1 truncate">{link.title}</span>
      {/* While the count and the text beside it are hidden, they take no space, so that the name can be longer. */}
      <span className="-ml-2 flex w-0 shrink-0 items-center gap-1.5 overflow-hidden text-[11px] text-muted-foreground tabular-nums opacity-0 transition-opacity duration-150 group-hover/section:ml-0 group-hover/section:w-auto group-hover/section:opacity-100 group-focus-visible/row:ml-0 group-focus-visible/row:w-auto group-focus-visible/row:opacity-100 group-data-edit-active/row:ml-0 group-data-edit-active/row:w-auto group-data-edit-active/row:opacity-100 group-data-[state=open]/row:ml-0 group-data-[state=open]/row:w-auto group-data-[state=open]/row:opacity-100">
        {link.afterTitle}
        {link.count && <Count link={link} />}
      </span>
    </button>
  );
}

/**
 * Returns null if no such row is drawn, so callers must allow for that. The id is escaped because
 * a quote or backslash in it would otherwise break the selector.
 */
export function findRow(rowId: string): HTMLElement | null {
  return document.querySelector<HTMLElement>(`[data-row-id="${CSS.escape(rowId)}"]`);
}

/** The copy of a row that follows the pointer while the user drags the row. */
export function DraggedRow({ link }: { link: LinkItem }) {
  // Has no `data-row-id`, so findRow cannot confuse the copy with the real row.
  return (
    <div className={cn(ROW, 'py-[5px]')}>
      <RowIcon link={link} />
      <span className="truncate">{link.title}</span>
    </div>
  );
}

function RowIcon({ link, className }: { link: LinkItem; className?: string }) {
  return (
    <span
      className={cn(
        'relative flex size-[14px] shrink-0 items-center justify-center text-foreground/60 [&>svg]:size-full',
        className,
      )}
    >
      {link.icon}
    </span>
  );
}

function Count({ link: { id, count: shownWhen } }: { link: LinkItem }) {
  // The derived atom changes only when this row's number does, not with each change of the map.
  // useMemo is required: a new atom in each render would make useAtomValue subscribe anew each
  // time. A row missing from the map counts as 0.
  const count = useAtomValue(useMemo(() => atom((get) => get(sidebarCountsAtom).get(id) ?? 0), [id]));
  // A count of 3 is shown in either case. A count of 0 is shown if the link says 'always', and
  // otherwise nothing is drawn.
  return (count > 0 || shownWhen === 'always') && <span data-count>{count}</span>;
}

/**
 * Whether `rowIdAtom` contains the id of this row. When the id in the atom changes, React draws only the old and the
 * new row again.
 */
function useNames(rowIdAtom: Atom<string | undefined>, rowId: string): boolean {
  // The atom is kept until the row's id or the source atom changes, for the same reason as in
  // Count.
  return useAtomValue(useMemo(() => atom((get) => get(rowIdAtom) === rowId), [rowIdAtom, rowId]));
}
