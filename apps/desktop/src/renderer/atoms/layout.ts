import { watchWindowSize } from '@zorva-agent/ui/lib/watch-window-size.ts';
import { type Atom, atom } from 'jotai';
import { z } from 'zod';
import { isFocusedWindow } from '@/lib/address.ts';
import { fitWidths } from '@/lib/fit-widths.ts';
import { KEYS, type StorageKey } from '@/lib/local-storage.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

/** The room that the right sidebar needs to stand beside the main panel: half for each. */
const MIN_INLINE_SPACE = 600;
/** The 360 px that a chat needs, and the gaps around the panels. */
const MIN_MAIN_SPACE = 380;
/** Only a window that is zoomed in is narrower. Three columns would leave its chat a strip. */
const MIN_SPACE_WITH_SIDEBAR = 720;

const storedSidebarAtom = storedAtom(KEYS.sidebarVisible, z.boolean(), true);
/** The choice for as long as there is little room. */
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

/** The main panel stands alone. A window that was opened for one thing stays so. */
export const isFocusModeAtom = atom((get) => isFocusedWindow || get(focusModeToggleAtom));

const dragAtom = atom<{ key: StorageKey; width: number } | null>(null);
export const isResizingAtom = atom((get) => get(dragAtom) !== null);

export interface Region {
  key: StorageKey;
  min: number;
  max: number;
  /** As it is drawn. */
  widthAtom: Atom<number>;
  /** As the user has set it. */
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

/** The window is too narrow for one more region, and the right sidebar is a drawer. */
export const isOverlayModeAtom = atom((get) => {
  const takenSpace = get(leftRegionsAtom).reduce((sum, { wantedWidthAtom }) => sum + get(wantedWidthAtom), 0);
  return get(windowWidthAtom) < MIN_INLINE_SPACE + takenSpace;
});

/** Where the main panel would be too narrow, the regions beside it give way. What is stored stays. */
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

/** A width that follows every move of a drag, and is stored at its end. */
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
      // An edge that had no room to move leaves the width for a wider window as it was.
      if (reached !== store.get(widthAtom)) store.set(storedWidthAtom, reached);
    },
  };
}
