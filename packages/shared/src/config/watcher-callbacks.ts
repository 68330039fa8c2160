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

/** `workspaceId` is always the watcher's own. Null means that the thing is gone or cannot be read. */
export interface ConfigWatcherCallbacks {
  onConfigChange?: (config: StoredConfig) => void;
  onLlmConnectionsChange?: (connections: LlmConnection[]) => void;
  onPreferencesChange?: (preferences: UserPreferences) => void;
  onWorkspaceConfigChange?: (workspaceId: string) => void;
  onSourceChange?: (slug: string, source: LoadedSource | null) => void;
  onSourceGuideChange?: (slug: string, guide: SourceGuide) => void;
  onSourcesListChange?: (sources: LoadedSource[]) => void;
  onSkillChange?: (slug: string, skill: LoadedSkill | null) => void;
  onSkillsListChange?: (skills: LoadedSkill[]) => void;
  /** When one of these three on permissions is called, the cached rules have been dropped already. */
  onDefaultPermissionsChange?: () => void;
  onWorkspacePermissionsChange?: (workspaceId: string) => void;
  onSourcePermissionsChange?: (slug: string) => void;
  /** Also after a status's icon was downloaded. */
  onStatusConfigChange?: (workspaceId: string) => void;
  onStatusIconChange?: (workspaceId: string, fileName: string) => void;
  onLabelConfigChange?: (workspaceId: string) => void;
  onViewsChange?: (workspaceId: string) => void;
  onHooksConfigChange?: (workspaceId: string) => void;
  /** Also after the application's own writes. Null means that the session's folder is gone. */
  onSessionMetadataChange?: (sessionId: string, header: SessionHeader | null) => void;
  onAppThemeChange?: (theme: ThemeOverrides | null) => void;
  onPresetThemeChange?: (themeId: string, theme: PresetTheme | null) => void;
  onPresetThemesListChange?: (themes: PresetTheme[]) => void;
  /** Called in place of the change, so that the receiver keeps what it had; for rules and skills, called as well. */
  onValidationError?: (file: string, result: ValidationResult) => void;
  onError?: (file: string, error: Error) => void;
}
