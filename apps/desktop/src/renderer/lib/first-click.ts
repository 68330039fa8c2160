import type { MouseEvent } from 'react';

/** For a button that makes something: a double click makes it once. */
export function onFirstClick(run?: () => void) {
  return (event: MouseEvent): void => {
    if (event.detail > 1) event.preventDefault();
    else run?.();
  };
}
