import type { MouseEvent } from 'react';

/** For a button that creates something, so that a double click creates it only once. */
export function onFirstClick(run?: () => void) {
  return (event: MouseEvent): void => {
    if (event.detail > 1) event.preventDefault();
    else run?.();
  };
}
