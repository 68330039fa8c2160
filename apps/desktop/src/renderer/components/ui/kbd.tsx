/*
 * Draws keyboard keys as `kbd` elements through `styled`: a single key, recoloured inside a
 * tooltip's content, and a row that spaces several keys.
 */
import { styled } from './styled.tsx';

export const Kbd = styled('kbd', 'kbd', [
  'pointer-events-none inline-flex h-5 w-fit min-w-5 items-center justify-center gap-1 rounded-sm px-1 select-none',
  'bg-muted font-sans text-xs font-medium text-muted-foreground [:where(&_svg)]:size-3',
  'in-data-[slot=tooltip-content]:bg-foreground/15 in-data-[slot=tooltip-content]:text-foreground',
]);

export const KbdGroup = styled('kbd', 'kbd-group', 'inline-flex items-center gap-1');
