import type { AgentSummary, LabelConfig, LoadedSkill, LoadedSource, StatusConfig, ViewConfig } from '@zorva-agent/core';
import { nameLabels } from '@zorva-agent/shared/labels';
import { buildViewContext, compileAllViews, evaluateViews, type ViewSession } from '@zorva-agent/shared/views';
import { atom } from 'jotai';
import { atomFamily } from 'jotai-family';
import type { IncompleteFile, WorkspaceSettings } from '../../shared/records.ts';
import { createResource } from './resource.ts';
import { selectedSessionIdAtom } from './selection.ts';
import { sessionMetaMapAtom, windowWorkspaceIdAtom } from './sessions.ts';
import { store } from './store.ts';

// The content of the configuration files in the window's workspace. It follows changes of the files.

/** The project folder of the selected session. It matters here because it can contain skills. */
const projectFolderAtom = atom((get) => {
  const sessionId = get(selectedSessionIdAtom);
  return sessionId ? get(sessionMetaMapAtom).get(sessionId)?.workingDirectory : undefined;
});

export const whenAgentsChange = whenOwn('onAgentsChanged');

export const workspaceData = {
  sources: createResource<LoadedSource[]>({
    name: 'sources',
    initial: [],
    load: (id) => window.appBridge.getSources(id),
    subscribe: (reload) => window.appBridge.onSourcesChanged(reload),
  }),
  skills: createResource<LoadedSkill[]>({
    name: 'skills',
    initial: [],
    load: (id) => window.appBridge.getSkills(id, store.get(projectFolderAtom)),
    subscribe: (reload) => {
      const endings = [window.appBridge.onSkillsChanged(reload), store.sub(projectFolderAtom, reload)];
      return () => endings.forEach((end) => end());
    },
  }),
  agents: createResource<AgentSummary[]>({
    name: 'agents',
    initial: [],
    load: (id) => window.appBridge.listAgents(id),
    subscribe: whenAgentsChange,
  }),
  statuses: createResource<StatusConfig[]>({
    name: 'statuses',
    initial: [],
    load: (id) => window.appBridge.listStatuses(id),
    subscribe: whenOwn('onStatusesChanged'),
  }),
  labels: createResource<LabelConfig[]>({
    name: 'labels',
    initial: [],
    load: async (id) => nameLabels(await window.appBridge.listLabels(id)),
    subscribe: whenOwn('onLabelsChanged'),
  }),
  views: createResource<ViewConfig[]>({
    name: 'views',
    initial: [],
    load: (id) => window.appBridge.listViews(id),
    subscribe: whenOwn('onLabelsChanged'),
  }),
  incompleteFiles: createResource<IncompleteFile[]>({
    name: 'incomplete files',
    initial: [],
    load: (id) => window.appBridge.getIncompleteFiles(id),
    subscribe: (reload) => {
      const bridge = window.appBridge;
      const endings = [
        bridge.onSkillsChanged(reload),
        bridge.onAgentsChanged(reload),
        bridge.onStatusesChanged(reload),
        bridge.onLabelsChanged(reload),
        bridge.onSettingsChanged(reload),
        bridge.onDefaultPermissionsChanged(reload),
      ];
      return () => endings.forEach((end) => end());
    },
  }),
};

/**
 * The settings of each workspace, by workspace id. The settings page needs them for all workspaces, not only for the
 * window's.
 */
export const settingsResourceAtomFamily = atomFamily((workspaceId: string) =>
  atom(
    createResource<WorkspaceSettings | undefined>({
      name: 'settings',
      keyAtom: atom(workspaceId),
      initial: undefined,
      load: async () => {
        const settings = await window.appBridge.getWorkspaceSettings(workspaceId);
        if (!settings) throw new Error(`Workspace not found: ${workspaceId}`);
        return settings;
      },
      subscribe: (reload) => window.appBridge.onSettingsChanged(reload),
    }),
  ),
);

export const sourcesAtom = workspaceData.sources.valueAtom;
export const skillsAtom = workspaceData.skills.valueAtom;
export const agentsAtom = workspaceData.agents.valueAtom;
export const labelsAtom = workspaceData.labels.valueAtom;
export const viewsAtom = workspaceData.views.valueAtom;

export const workspaceSettingsAtom = atom((get) => {
  const workspaceId = get(windowWorkspaceIdAtom);
  return workspaceId ? get(get(settingsResourceAtomFamily(workspaceId)).valueAtom) : undefined;
});

/** The slug of the workspace's default connection. Undefined if the workspace uses the application's default connection. */
export const workspaceDefaultLlmConnectionAtom = atom((get) => get(workspaceSettingsAtom)?.defaultLlmConnection);

export const localMcpEnabledAtom = atom((get) => get(workspaceSettingsAtom)?.localMcpEnabled ?? true);

/** The permission modes that Shift+Tab switches through in this workspace. */
export const enabledModesAtom = atom((get) => get(workspaceSettingsAtom)?.cyclablePermissionModes);

/** A function that returns the views to which a session belongs. */
export const evaluateViewsAtom = atom((get) => {
  const compiled = compileAllViews(get(viewsAtom), ({ id, expression }, error) =>
    console.warn(`[views] Failed to compile expression for "${id}": ${expression}`, error),
  );
  return (session: ViewSession) => (compiled.length > 0 ? evaluateViews(buildViewContext(session), compiled) : []);
});

const draggedStatusOrderAtom = atom<string[] | null>(null);

/** The statuses in the stored order, or in the new order while it is being saved. */
export const statusConfigsAtom = atom((get) => {
  const statuses = get(workspaceData.statuses.valueAtom);
  const order = get(draggedStatusOrderAtom);
  if (!order) return statuses;
  const place = ({ id }: StatusConfig) => (order.includes(id) ? order.indexOf(id) : order.length);
  return statuses.toSorted((a, b) => place(a) - place(b));
});

/**
 * Stores a new order of the statuses and shows it immediately. If it cannot be saved, shows the old order again and
 * rejects.
 */
export async function reorderStatuses(orderedIds: string[]): Promise<void> {
  const workspaceId = store.get(windowWorkspaceIdAtom);
  if (!workspaceId) return;
  store.set(draggedStatusOrderAtom, orderedIds);
  try {
    await window.appBridge.reorderStatuses(workspaceId, orderedIds);
    await workspaceData.statuses.reload();
  } finally {
    if (store.get(draggedStatusOrderAtom) === orderedIds) store.set(draggedStatusOrderAtom, null);
  }
}

/** Subscribes to an event of the main process. Reloads only if the event concerns the given workspace. */
function whenOwn(event: 'onAgentsChanged' | 'onStatusesChanged' | 'onLabelsChanged') {
  return (reload: () => void, workspaceId: string) =>
    window.appBridge[event]((changedId) => {
      if (changedId === workspaceId) reload();
    });
}
