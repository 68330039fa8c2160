/*
 * Supplies fixed sample data for the playground: ids, sessions, sources, statuses and labels. The
 * source configurations are written by hand in a private array and then wrapped as loaded sources,
 * with folder paths built from the slugs. The logos are keyed by those slugs too, so a slug has to
 * be renamed in both places. Except for sessions, which are built per call, the data is created
 * once, when the module loads, and shared by its importers.
 */
import type { FolderSourceConfig, LabelConfig, LoadedSource, StatusConfig } from '@zorva-agent/core';
import type { Session } from '../../../shared/types.ts';
import { nativeToolIcons, sourceIcons } from '../registry/sample-icons.ts';
import { secondsAgo } from './activities.ts';

export const WORKSPACE_ID = 'playground-workspace';
export const SESSION_ID = 'playground-session';

/**
 * `fields` is spread last, so it replaces any default, even `id`. The time and the `messages`
 * array are created per call, so two sessions do not share a default array.
 */
export function sampleSession(id: string, fields?: Partial<Session>): Session {
  return {
    id,
    workspaceId: WORKSPACE_ID,
    workspaceName: 'Playground',
    messages: [],
    isProcessing: false,
    lastMessageAt: Date.now(),
    ...fields,
  };
}

/**
 * Evaluated once at load, so the three sources carry the same times.
 */
const common = { enabled: true, createdAt: secondsAgo(0), updatedAt: secondsAgo(0) };

const sourceConfigs: FolderSourceConfig[] = [
  {
    ...common,
    id: 'github-api-1',
    slug: 'github-api',
    name: 'GitHub API',
    provider: 'github',
    type: 'api',
    api: { baseUrl: 'https://code.example.com/api', authType: 'bearer' },
    tagline: 'Access repositories, issues, and pull requests',
  },
  {
    ...common,
    id: 'linear-api-1',
    slug: 'linear-api',
    name: 'Linear',
    provider: 'linear',
    type: 'api',
    api: { baseUrl: 'https://issues.example.com/api', authType: 'bearer' },
    tagline: 'Issue tracking and project management',
  },
  {
    ...common,
    id: 'local-files-1',
    slug: 'local-files',
    name: 'Local Files',
    provider: 'filesystem',
    type: 'local',
    local: { path: '/Users/demo/projects' },
  },
];

/**
 * The slug `github-api` gives the folder `/mock/sources/github-api`, while the workspace root is
 * the same for each source.
 */
export const mockSources: LoadedSource[] = sourceConfigs.map((config) => ({
  config,
  guide: null,
  folderPath: `/mock/sources/${config.slug}`,
  workspaceRootPath: `/mock/workspaces/${WORKSPACE_ID}`,
}));

/**
 * The logos of the sample sources, by slug. The mock bridge returns them when a component asks for the logo of a
 * source.
 */
export const SOURCE_LOGOS: Record<string, string> = {
  'github-api': nativeToolIcons.github,
  'linear-api': sourceIcons.clickup,
};

/**
 * `order` repeats the position in the array, so a status inserted in the middle means renumbering
 * those after it.
 */
export const mockSessionStatuses: StatusConfig[] = [
  { id: 'todo', label: 'Todo', color: 'foreground/50', category: 'open', isFixed: true, isDefault: true, order: 0 },
  {
    id: 'in-progress',
    label: 'In Progress',
    color: 'info',
    category: 'open',
    isFixed: false,
    isDefault: true,
    order: 1,
  },
  { id: 'done', label: 'Done', color: 'success', category: 'closed', isFixed: true, isDefault: true, order: 2 },
];

/**
 * Covers labels without a value type as well as number, date and string values.
 */
export const MOCK_LABELS: LabelConfig[] = [
  { id: 'bug', name: 'Bug', color: { light: '#EF4444', dark: '#F87171' } },
  { id: 'priority', name: 'Priority', color: { light: '#F59E0B', dark: '#FBBF24' }, valueType: 'number' },
  { id: 'due-date', name: 'Due Date', color: { light: '#3B82F6', dark: '#60A5FA' }, valueType: 'date' },
  { id: 'sprint', name: 'Sprint', color: { light: '#8B5CF6', dark: '#A78BFA' }, valueType: 'string' },
  { id: 'feature', name: 'Feature', color: { light: '#10B981', dark: '#34D399' } },
  { id: 'estimate', name: 'Estimate', color: { light: '#EC4899', dark: '#F472B6' }, valueType: 'number' },
];
