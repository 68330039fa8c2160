import type {
  LlmConnection,
  LoadedSkill,
  LoadedSource,
  PresetTheme,
  SessionHeader,
  SourceGuide,
  StoredConfig,
  ThemeOverrides,
  UserPreferences,
} from '@zorva-agent/core';
import type { ValidationResult } from '../validation/index.ts';

/**
 * `workspaceId` is always the watcher's own workspace. A null argument means that the item was deleted or cannot be
 * read.
 */
export interface ConfigWatcherCallbacks {
  onConfigChange?: (config: StoredConfig) => void;
  onLlmConnectionsChange?: (connections: LlmConnection[]) => void;
  onPreferencesChange?: (preferences: UserPreferences) => void;
  /** Called for the agents of all workspaces. The argument is the id that the workspace has in config.json. */
  onAgentsChange?: (workspaceId: string) => void;
  onWorkspaceConfigChange?: (workspaceId: string) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourceGuideChange?: (slug: string, guide: SourceGuide) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void;
  onSkillsListChange?: (skills: LoadedSkill[]) => void;
  /**
   * When one of the three callbacks for permissions is called, the cached rules are already dropped. So the callback
   * can read the new rules.
   */
  onDefaultPermissionsChange?: () => void;
  onWorkspacePermissionsChange?: (workspaceId: string) => void;
  onSourcePermissionsChange?: (slug: string) => void;
  /** Also called after the icon of a status was downloaded. */
  onStatusConfigChange?: (workspaceId: string) => void;
  onStatusIconChange?: (workspaceId: string, fileName: string) => void;
  onLabelConfigChange?: (workspaceId: string) => void;
  onViewsChange?: (workspaceId: string) => void;
  onHooksConfigChange?: (workspaceId: string) => void;
  /** Also called for changes that the application itself wrote. Null means that the session's file was deleted. */
  onSessionMetadataChange?: (sessionId: string, header: SessionHeader | null) => void;
  onAppThemeChange?: (theme: ThemeOverrides | null) => void;
  onPresetThemeChange?: (themeId: string, theme: PresetTheme | null) => void;
  onPresetThemesListChange?: (themes: PresetTheme[]) => void;
  /**
   * Called for an invalid file instead of the change callback, so that the receiver keeps the last valid content. For
   * permissions, sources and skills, the change callback is called too.
   */
  onValidationError?: (file: string, result: ValidationResult) => void;
  onError?: (file: string, error: Error) => void;
}
