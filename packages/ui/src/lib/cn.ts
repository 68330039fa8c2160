import { type ClassValue, clsx } from 'clsx';
import { extendTailwindMerge } from 'tailwind-merge';

const LAYERS = [
  'base',
  'local',
  'sticky',
  'titlebar',
  'panel',
  'dropdown',
  'tooltip',
  'modal',
  'overlay',
  'fullscreen',
  'floating-backdrop',
  'floating-menu',
  'splash',
];
const SHADOWS = ['minimal', 'minimal-flat', 'middle', 'strong', 'tinted', 'modal-small'];

const merge = extendTailwindMerge({
  extend: { classGroups: { z: [{ z: LAYERS }], shadow: [{ shadow: SHADOWS }] } },
});

/**
 * Joins class names. If two of them set the same property, the later one wins, also for the layers and shadows that the
 * application defines.
 */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes));
}
