import { atom } from 'jotai';
import { store } from '@/atoms/store.ts';
import { navigate, routes } from '@/lib/navigate.ts';

export type DashboardTab = 'agents' | 'teams';

export const dashboardTabAtom = atom<DashboardTab>('agents');
/** Whether each tab shows its form for a new agent or team. */
export const shownFormsAtom = atom({ agents: false, teams: false });

export function openAgentForm(): void {
  navigate(routes.view.agents());
  store.set(dashboardTabAtom, 'agents');
  store.set(shownFormsAtom, (shown) => ({ ...shown, agents: true }));
}
