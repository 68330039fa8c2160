import type { Route } from '../../../shared/routes.ts';

/** The views that a window has shown, for the buttons Back and Forward. The browser's own history is not used. */
export interface History {
  entries: readonly Route[];
  position: number;
}

export const EMPTY_HISTORY: History = { entries: [], position: -1 };

/** Adds a view after the current one and removes the views that followed. Does nothing if the view is already shown. */
export function pushEntry(history: History, route: Route): History {
  const { entries, position } = history;
  if (entries[position] === route) return history;
  return { entries: [...entries.slice(0, position + 1), route], position: position + 1 };
}

export function replaceEntry(history: History, route: Route): History {
  const { entries, position } = history;
  return position < 0 ? pushEntry(history, route) : { entries: entries.with(position, route), position };
}

/** Goes back or forward to the nearest view that still exists and is not already shown. Removes the views that it skips. */
export function step({ entries, position }: History, direction: -1 | 1, isValid: (route: Route) => boolean): History {
  const isWorthIt = (route: Route) => route !== entries[position] && isValid(route);
  const before = entries.slice(0, position);
  const after = entries.slice(position + 1);
  if (direction < 0) {
    const target = before.findLastIndex(isWorthIt);
    return { entries: [...before.slice(0, target + 1), ...entries.slice(position)], position: Math.max(target, 0) };
  }
  const target = after.findIndex(isWorthIt);
  const upToHere = entries.slice(0, position + 1);
  if (target < 0) return { entries: upToHere, position };
  return { entries: [...upToHere, ...after.slice(target)], position: position + 1 };
}
