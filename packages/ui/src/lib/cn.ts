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
 * Joins class names. If two of them set the same property, only the later one is kept, so "p-2 p-4" becomes "p-4".
 * `LAYERS` and `SHADOWS` make this work for the application's own classes too, such as "z-modal".
 */
export function cn(...classes: ClassValue[]): string {
  return merge(clsx(classes));
}
