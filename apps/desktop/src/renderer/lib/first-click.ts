import type { MouseEvent } from 'react';

/**
 * Returns a click handler that ignores the second click of a double click. For buttons that create something, so that
 * they create it only once.
 */
export function onFirstClick(run?: () => void) {
  return (event: MouseEvent): void => {
    if (event.detail > 1) event.preventDefault();
    else run?.();
  };
}
