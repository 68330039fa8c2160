import { useAtomValue } from 'jotai';
import { motion } from 'motion/react';
import { useEffect } from 'react';
import { store } from '@/atoms/store.ts';
import { reorderStatuses } from '@/atoms/workspace-data.ts';
import { AnimatedCollapsibleContent } from '@/components/ui/collapsible.tsx';
import { SortableList } from '@/components/ui/sortable-list.tsx';
import { reportFailure } from '@/lib/failure.ts';
import { inNextFrame } from '@/lib/in-next-frame.ts';
import { DraggedRow, findRow, SidebarButton } from './sidebar-button.tsx';
import { statusRowId } from './sidebar-ids.ts';
import { SidebarContextMenu } from './sidebar-menu.tsx';
import { isSeparatorItem, type LinkItem } from './sidebar-model.tsx';
import { areRowsLoadedAtom, collapsedItemsAtom, currentRowIdAtom, sidebarItemsAtom } from './sidebar-state.ts';

/** Indents the rows of a section, with a vertical line under the section's icon. */
const NESTED =
  'relative flex flex-col gap-0.5 pt-0.5 pl-[20px] before:absolute before:inset-y-1 before:left-[14px] before:w-px before:bg-foreground/10';

const AWAY = { x: -8, opacity: 0 };

export function LeftSidebar() {
  const items = useAtomValue(sidebarItemsAtom);
  const isLoaded = useAtomValue(areRowsLoadedAtom);
  // A shortcut or a link can open a view whose row is not visible, so this scrolls to the row.
  useEffect(() => {
    const showRow = () => findRow(store.get(currentRowIdAtom))?.scrollIntoView({ block: 'nearest' });
    const cancel = inNextFrame(showRow);
    const unsubscribe = store.sub(currentRowIdAtom, showRow);
    return () => {
      cancel();
      unsubscribe();
    };
  }, [isLoaded]);
  return (
    <nav aria-label="Main navigation" className="flex flex-col gap-0.5">
      {items.map((item) =>
        isSeparatorItem(item) ? (
          <div key={item.id} aria-hidden className="mx-2 my-1.5 h-px bg-foreground/6" />
        ) : (
          <Section key={item.id} link={item} />
        ),
      )}
    </nav>
  );
}

/**
 * A row with the rows nested below it. While the pointer is over any row of a section, all its rows show their counts.
 */
function Section({ link }: { link: LinkItem }) {
  const { id, items, contextMenu } = link;
  const isExpanded = !useAtomValue(collapsedItemsAtom).includes(id);
  const button = <SidebarButton link={link} isExpanded={items && isExpanded} />;
  return (
    <div className="group/section">
      {contextMenu ? <SidebarContextMenu config={contextMenu}>{button}</SidebarContextMenu> : button}
      {items && (
        <AnimatedCollapsibleContent isOpen={isExpanded}>
          {link.sortable ? <SortableStatusList items={items} /> : <NestedList items={items} />}
        </AnimatedCollapsibleContent>
      )}
    </div>
  );
}

/**
 * Rows appear one after another, and disappear in reverse order. The delay has a limit, so that long lists are not
 * slow.
 */
function NestedList({ items }: { items: LinkItem[] }) {
  return (
    <nav aria-label="Sub navigation" className={NESTED}>
      {items.map((item, index) => (
        <motion.div
          key={item.id}
          initial={AWAY}
          animate={{
            x: 0,
            opacity: 1,
            transition: { duration: 0.15, ease: 'easeOut', delay: 0.01 + Math.min(index, 12) * 0.025 },
          }}
          exit={{
            ...AWAY,
            transition: { duration: 0.1, ease: 'easeIn', delay: Math.min(items.length - 1 - index, 6) * 0.015 },
          }}
        >
          <Section link={item} />
        </motion.div>
      ))}
    </nav>
  );
}

function SortableStatusList({ items }: { items: LinkItem[] }) {
  return (
    <SortableList
      className={NESTED}
      items={items}
      onReorder={saveOrder}
      renderItem={(item) => <Section link={item} />}
      renderOverlay={(item) => <DraggedRow link={item} />}
    />
  );
}

function saveOrder(rows: LinkItem[]): void {
  const statusIds = rows.map(({ id }) => id.slice(statusRowId('').length));
  reorderStatuses(statusIds).catch((error) => reportFailure('ステータスの並べ替えに失敗しました', error));
}
