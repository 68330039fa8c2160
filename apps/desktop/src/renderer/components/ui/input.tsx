/*
 * Defines the app's standard text field, including its focus, disabled and invalid states and the
 * button inside a file input.
 */
import { styled } from './styled.tsx';

export const Input = styled('input', 'input', [
  'h-9 w-full min-w-0 rounded-md border border-foreground/15 bg-transparent px-3 py-1 text-sm text-ellipsis transition-shadow',
  'outline-hidden focus-visible:ring-1 focus-visible:ring-foreground/30 disabled:cursor-not-allowed disabled:opacity-50',
  'file:border-0 file:bg-transparent file:text-sm file:font-medium file:text-foreground aria-invalid:border-destructive',
]);
