import { atom } from 'jotai';
import { store } from '@/atoms/store.ts';
import { navigate, routes } from '@/lib/navigate.ts';

// The state of the agents' page. It is kept here so that the list beside the page can open a form while the page is still
// loading. It is reset when the page is left.

export type DashboardTab = 'agents' | 'teams';

const NO_FORMS = { agents: false, teams: false };

export const dashboardTabAtom = atom<DashboardTab>('agents');
dashboardTabAtom.onMount = (set) => () => set('agents');

/** Whether each tab shows its form for a new agent or team. */
export const shownFormsAtom = atom(NO_FORMS);
shownFormsAtom.onMount = (set) => () => set(NO_FORMS);

export function openAgentForm(): void {
  navigate(routes.view.agents());
  store.set(dashboardTabAtom, 'agents');
  store.set(shownFormsAtom, (shown) => ({ ...shown, agents: true }));
}
