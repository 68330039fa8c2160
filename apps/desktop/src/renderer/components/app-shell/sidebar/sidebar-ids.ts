import { ANY_ID } from '@/atoms/session-filter.ts';
import type { NavigationState } from '../../../../shared/navigation.ts';

// A row, its count, the keyboard focus and the stored list of collapsed rows all use the same id.

export const statusRowId = (statusId: string) => `nav:state:${statusId}`;
export const labelRowId = (labelId: string) => `nav:label:${labelId}`;
export const viewRowId = (viewId: string) => `nav:view:${viewId}`;
export const sourceRowId = (sourceType: string) => `nav:sources:${sourceType}`;

/** Returns the id of the sidebar row that belongs to the view in the window. */
export function currentRowId(state: NavigationState): string {
  if (state.navigator === 'sources' && state.filter) return sourceRowId(state.filter.sourceType);
  if (state.navigator !== 'sessions') return `nav:${state.navigator}`;
  const { filter } = state;
  if (filter.kind === 'state') return statusRowId(filter.stateId);
  if (filter.kind === 'label') return filter.labelId === ANY_ID ? 'nav:labels' : labelRowId(filter.labelId);
  if (filter.kind === 'view') return filter.viewId === ANY_ID ? 'nav:views' : viewRowId(filter.viewId);
  return `nav:${filter.kind}`;
}
