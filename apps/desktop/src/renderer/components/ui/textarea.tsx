/*
 * A text area that grows with its text from a minimum of 4rem. Setting `aria-invalid` on it
 * switches the border to the error colour.
 */
import { styled } from './styled.tsx';

export const Textarea = styled('textarea', 'textarea', [
  'field-sizing-content min-h-16 w-full rounded-md border border-foreground/15 bg-transparent px-3 py-2 text-sm dark:bg-foreground/5',
  'outline-hidden transition-[color,box-shadow] focus-visible:border-foreground/30 focus-visible:ring-1 focus-visible:ring-foreground/15',
  'disabled:cursor-not-allowed disabled:opacity-50',
  'aria-invalid:border-destructive aria-invalid:ring-destructive/20 dark:aria-invalid:ring-destructive/40',
]);
