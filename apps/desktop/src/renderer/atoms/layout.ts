import { watchWindowSize } from '@zorva-agent/ui/lib/watch-window-size.ts';
import { type Atom, atom } from 'jotai';
import { z } from 'zod';
import { isFocusedWindow } from '@/lib/address.ts';
import { fitWidths } from '@/lib/fit-widths.ts';
import { KEYS, type StorageKey } from '@/lib/local-storage.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

/**
 * The width that the main panel and the right sidebar need together. If the window has less space for them, the right
 * sidebar covers the main panel as a drawer.
 */
const MIN_INLINE_SPACE = 600;
/** The width that the main panel needs: 360 px for the chat, and the gaps around the panels. */
const MIN_MAIN_SPACE = 380;
/**
 * In a window that is narrower than this, the sidebar is hidden at first, because the chat would be too narrow. Only a
 * zoomed window can be so narrow.
 */
const MIN_SPACE_WITH_SIDEBAR = 720;

const storedSidebarAtom = storedAtom(KEYS.sidebarVisible, z.boolean(), true);
/** Whether the user has opened the sidebar in a narrow window. Not stored, so that the next window starts without it. */
const narrowSidebarAtom = atom(false);
const sidebarChoiceAtom = atom((get) =>
  get(windowWidthAtom) < MIN_SPACE_WITH_SIDEBAR ? narrowSidebarAtom : storedSidebarAtom,
);
export const isSidebarVisibleAtom = atom(
  (get) => get(get(sidebarChoiceAtom)),
  (get, set, isVisible: boolean) => set(get(sidebarChoiceAtom), isVisible),
);
export const isRightSidebarOpenAtom = storedAtom(KEYS.rightSidebarVisible, z.boolean(), false);
export const focusModeToggleAtom = storedAtom(KEYS.focusModeEnabled, z.boolean(), false);

/** Whether only the main panel is shown. Always true in a window that was opened for a single view. */
export const isFocusModeAtom = atom((get) => isFocusedWindow || get(focusModeToggleAtom));

const dragAtom = atom<{ key: StorageKey; width: number } | null>(null);
export const isResizingAtom = atom((get) => get(dragAtom) !== null);

export interface Region {
  key: StorageKey;
  min: number;
  max: number;
  /** The width with which the region is drawn now. */
  widthAtom: Atom<number>;
  /** The width that the user has chosen. The region can be drawn narrower if the window is too small. */
  wantedWidthAtom: Atom<number>;
  dragTo: (width: number) => void;
  drop: () => void;
}

export const sidebarRegion = region(KEYS.sidebarWidth, { initial: 220, min: 180, max: 320 });
export const navigatorRegion = region(KEYS.sessionListWidth, { initial: 300, min: 240, max: 480 });
export const rightSidebarRegion = region(KEYS.rightSidebarWidth, { initial: 300, min: 280, max: 480 });

const windowWidthAtom = atom(window.innerWidth);
windowWidthAtom.onMount = (setWidth) => {
  const measure = () => setWidth(window.innerWidth);
  measure();
  return watchWindowSize(measure);
};

const leftRegionsAtom = atom((get) => {
  if (get(isFocusModeAtom)) return [];
  return get(isSidebarVisibleAtom) ? [sidebarRegion, navigatorRegion] : [navigatorRegion];
});

/** Whether the right sidebar is a drawer, because the window is too narrow for another column. */
export const isOverlayModeAtom = atom((get) => {
  const takenSpace = get(leftRegionsAtom).reduce((sum, { wantedWidthAtom }) => sum + get(wantedWidthAtom), 0);
  return get(windowWidthAtom) < MIN_INLINE_SPACE + takenSpace;
});

/**
 * The widths with which the regions are drawn. They are smaller than the chosen widths if the main panel would
 * otherwise be too narrow.
 */
const drawnWidthsAtom = atom((get): Map<StorageKey, number> => {
  const leftRegions = get(leftRegionsAtom);
  const columns = [
    { ...rightSidebarRegion, isShown: get(isRightSidebarOpenAtom) && !get(isOverlayModeAtom) },
    { ...navigatorRegion, isShown: leftRegions.includes(navigatorRegion) },
    { ...sidebarRegion, isShown: leftRegions.includes(sidebarRegion) },
  ].map((column) => ({ ...column, width: get(column.wantedWidthAtom) }));
  const widths = fitWidths(columns, get(windowWidthAtom) - MIN_MAIN_SPACE);
  return new Map(columns.map(({ key, width }, index) => [key, widths[index] ?? width]));
});

/** Creates a region. Its width changes while it is dragged, and is stored when the drag ends. */
function region(key: StorageKey, { initial, min, max }: { initial: number; min: number; max: number }): Region {
  const storedWidthAtom = storedAtom(key, z.number().positive(), initial);
  const widthAtom = atom((get) => get(drawnWidthsAtom).get(key) ?? initial);
  return {
    key,
    min,
    max,
    widthAtom,
    wantedWidthAtom: atom((get) => {
      const drag = get(dragAtom);
      return drag?.key === key ? drag.width : get(storedWidthAtom);
    }),
    dragTo: (width) => store.set(dragAtom, { key, width }),
    drop: () => {
      const reached = store.get(widthAtom);
      store.set(dragAtom, null);
      // Stores the width only if the drag has changed it. In a narrow window, the region is narrower than its stored
      // width, and a mere click on its edge must not overwrite that width.
      if (reached !== store.get(widthAtom)) store.set(storedWidthAtom, reached);
    },
  };
}
