import { atom } from 'jotai';
import { z } from 'zod';
import { isFocusedWindow } from '@/lib/address.ts';
import { KEYS, type StorageKey } from '@/lib/local-storage.ts';
import { store } from './store.ts';
import { storedAtom } from './stored.ts';

/** The room that the right sidebar needs to stand beside the main panel: half for each. */
const MIN_INLINE_SPACE = 600;

export const isSidebarVisibleAtom = storedAtom(KEYS.sidebarVisible, z.boolean(), true);
export const isRightSidebarOpenAtom = storedAtom(KEYS.rightSidebarVisible, z.boolean(), false);
export const focusModeToggleAtom = storedAtom(KEYS.focusModeEnabled, z.boolean(), false);

/** The main panel stands alone. A window that was opened for one thing stays so. */
export const isFocusModeAtom = atom((get) => isFocusedWindow || get(focusModeToggleAtom));

const dragAtom = atom<{ key: StorageKey; width: number } | null>(null);
export const isResizingAtom = atom((get) => get(dragAtom) !== null);

export type Region = ReturnType<typeof region>;

export const sidebarRegion = region(KEYS.sidebarWidth, { initial: 220, min: 180, max: 320 });
export const navigatorRegion = region(KEYS.sessionListWidth, { initial: 300, min: 240, max: 480 });
export const rightSidebarRegion = region(KEYS.rightSidebarWidth, { initial: 300, min: 280, max: 480 });

const windowWidthAtom = atom(window.innerWidth);
windowWidthAtom.onMount = (setWidth) => {
  const measure = () => setWidth(window.innerWidth);
  measure();
  window.addEventListener('resize', measure);
  return () => window.removeEventListener('resize', measure);
};

/** The window is too narrow for four regions, and the right sidebar is a drawer. */
export const isOverlayModeAtom = atom((get) => {
  const sidebarWidth = get(isSidebarVisibleAtom) ? get(sidebarRegion.widthAtom) : 0;
  return get(windowWidthAtom) < MIN_INLINE_SPACE + sidebarWidth + get(navigatorRegion.widthAtom);
});

/** A width that follows every move of a drag, and is stored at its end. */
function region(key: StorageKey, { initial, min, max }: { initial: number; min: number; max: number }) {
  const storedWidthAtom = storedAtom(key, z.number().positive(), initial);
  return {
    min,
    max,
    widthAtom: atom((get) => {
      const drag = get(dragAtom);
      return drag?.key === key ? drag.width : get(storedWidthAtom);
    }),
    dragTo: (width: number) => store.set(dragAtom, { key, width }),
    dropAt: (width: number) => {
      store.set(storedWidthAtom, width);
      store.set(dragAtom, null);
    },
  };
}
