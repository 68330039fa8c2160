import type { NavigationState } from '../../shared/navigation.ts';
import { buildUrlWithState } from '../../shared/route-parser.ts';

// The window's address says which view is shown. The main process stores the address, so that a reload and the next
// start show the same view.

export function readAddress(key: 'route' | 'sidebar' | 'sessionId' | 'focused'): string | null {
  return new URLSearchParams(location.search).get(key) || null;
}

/** Whether the window was opened without sidebars, for a single view. */
export const isFocusedWindow = readAddress('focused') === 'true';

export function writeAddress(state: NavigationState): void {
  const others = new URLSearchParams(location.search);
  others.delete('sessionId'); // The session id is needed only once, because the route now contains it.
  const query = buildUrlWithState(state, others.toString());
  if (query !== location.search) history.replaceState(null, '', query);
}
