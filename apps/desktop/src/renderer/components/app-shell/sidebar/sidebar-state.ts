/*
 * Holds the sidebar's state in atoms that are derived from each other. The workspace data gives
 * the tree of rows, the collapsed ids reduce it to the visible rows, and these decide which row
 * can take the focus. The session counts are not read here, so a new count does not rebuild the
 * rows.
 */
import { atom } from 'jotai';
import { z } from 'zod';
import { navigationStateAtom } from '@/atoms/navigation.ts';
import { windowWorkspaceIdAtom } from '@/atoms/sessions.ts';
import { store } from '@/atoms/store.ts';
import { storedAtom, withMember } from '@/atoms/stored.ts';
import { labelsAtom, statusConfigsAtom, viewsAtom, workspaceData } from '@/atoms/workspace-data.ts';
import { KEYS } from '@/lib/local-storage.ts';
import { currentRowId } from './sidebar-ids.ts';
import { buildSidebarItems, visibleRows } from './sidebar-model.tsx';

export const sidebarItemsAtom = atom((get) =>
  buildSidebarItems(get(statusConfigsAtom), get(labelsAtom), get(viewsAtom)),
);

export const areRowsLoadedAtom = atom((get) =>
  [workspaceData.statuses, workspaceData.labels, workspaceData.views].every(({ isLoadedAtom }) => get(isLoadedAtom)),
);

export const currentRowIdAtom = atom((get) => currentRowId(get(navigationStateAtom)));

/**
 * Lists the collapsed rows and not the open ones, so a section that is new starts open.
 */
export const collapsedItemsAtom = storedAtom(
  KEYS.collapsedSidebarItems,
  z.array(z.string()),
  ['nav:labels', 'nav:views'],
  windowWorkspaceIdAtom,
);

export const unifiedSidebarItemsAtom = atom((get) => visibleRows(get(sidebarItemsAtom), get(collapsedItemsAtom)));

const lastFocusAtom = atom<{ workspaceId: string | null; rowId: string } | null>(null);

/**
 * The row that receives the focus when the user moves to the sidebar with the keyboard. This is the row that had the
 * focus last, or the first row if that one is no longer visible.
 */
export const focusedSidebarItemIdAtom = atom(
  (get) => {
    const last = get(lastFocusAtom);
    const rows = get(unifiedSidebarItemsAtom);
    // A focus from another workspace does not count, because ids such as `nav:allSessions` exist
    // in every workspace and would match here too.
    const rowId = last?.workspaceId === get(windowWorkspaceIdAtom) ? last.rowId : undefined;
    return (rows.find(({ id }) => id === rowId) ?? rows[0])?.id;
  },
  (get, set, rowId: string) => set(lastFocusAtom, { workspaceId: get(windowWorkspaceIdAtom), rowId }),
);

export function toggleExpanded(rowId: string): void {
  const isCollapsed = store.get(collapsedItemsAtom).includes(rowId);
  store.set(collapsedItemsAtom, (ids) => withMember(ids, rowId, !isCollapsed));
}
