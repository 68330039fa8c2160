export interface MultiSelectState {
  /** The main item of the selection, usually the one that was selected last. Null only if nothing is selected. */
  selected: string | null;
  selectedIds: ReadonlySet<string>;
  /** The item at which a range selection starts. */
  anchorId: string | null;
  /** The index of `anchorId` when it was set. The list may have changed since then. */
  anchorIndex: number;
}

export function createInitialState(): MultiSelectState {
  return { selected: null, selectedIds: new Set(), anchorId: null, anchorIndex: -1 };
}

export function singleSelect(id: string, index: number): MultiSelectState {
  return { selected: id, selectedIds: new Set([id]), anchorId: id, anchorIndex: index };
}

/** Selects the item, or deselects it if it is already selected. If no other item is selected, it stays selected. */
export function toggleSelect(state: MultiSelectState, id: string, index: number): MultiSelectState {
  const anchor = { anchorId: id, anchorIndex: index };
  if (!state.selectedIds.has(id)) return { selected: id, selectedIds: new Set(state.selectedIds).add(id), ...anchor };
  return isMultiSelectActive(state) ? { ...removeFromSelection(state, [id]), ...anchor } : state;
}

/** Selects exactly the items from the anchor to `toIndex`. */
export function rangeSelect(state: MultiSelectState, toIndex: number, items: readonly string[]): MultiSelectState {
  const to = Math.max(0, Math.min(toIndex, items.length - 1));
  const selected = items[to];
  if (selected === undefined) return state;
  const anchorId = state.anchorId ?? selected;
  const found = items[state.anchorIndex] === anchorId ? state.anchorIndex : items.indexOf(anchorId);
  const from = found < 0 ? to : found;
  const selectedIds = new Set(items.slice(Math.min(from, to), Math.max(from, to) + 1));
  return { selected, selectedIds, anchorId, anchorIndex: from };
}

export function selectAll(items: readonly string[]): MultiSelectState {
  const [first] = items;
  return first === undefined ? createInitialState() : { ...singleSelect(first, 0), selectedIds: new Set(items) };
}

export function clearMultiSelect({ selected, anchorIndex }: MultiSelectState): MultiSelectState {
  return selected === null ? createInitialState() : singleSelect(selected, anchorIndex);
}

export function removeFromSelection(state: MultiSelectState, ids: readonly string[]): MultiSelectState {
  const removed = new Set<string | null>(ids);
  const selectedIds = new Set([...state.selectedIds].filter((id) => !removed.has(id)));
  const [first = null] = selectedIds;
  const selected = removed.has(state.selected) ? first : state.selected;
  return { ...state, selected, selectedIds, anchorId: removed.has(state.anchorId) ? selected : state.anchorId };
}

export function isMultiSelectActive({ selectedIds }: MultiSelectState): boolean {
  return selectedIds.size > 1;
}
