import type { NavigationState } from '../../shared/navigation.ts';
import { buildUrlWithState } from '../../shared/route-parser.ts';

// The main process keeps each window's address: what stands here is what a reload and the next start show.

export function readAddress(key: 'route' | 'sidebar' | 'sessionId' | 'focused'): string | null {
  return new URLSearchParams(location.search).get(key) || null;
}

/** The window was opened for one thing, without sidebars. */
export const isFocusedWindow = readAddress('focused') === 'true';

export function writeAddress(state: NavigationState): void {
  const others = new URLSearchParams(location.search);
  others.delete('sessionId'); // it has been opened: from now on the route says what is shown
  const query = buildUrlWithState(state, others.toString());
  if (query !== location.search) history.replaceState(null, '', query);
}
