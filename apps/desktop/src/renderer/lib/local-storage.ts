/* oxlint-disable zorva-agent/no-localstorage -- the pages use local storage only through this module */

// Stores the state of the views, such as widths and filters, in the browser's local storage. All windows share it.

export const KEYS = {
  sidebarVisible: 'sidebar-visible',
  sidebarWidth: 'sidebar-width',
  sessionListWidth: 'session-list-width',
  viewFilters: 'view-filters',
  collapsedSidebarItems: 'collapsed-sidebar-items',
  focusModeEnabled: 'focus-mode-enabled',
  rightSidebarVisible: 'right-sidebar-visible',
  rightSidebarWidth: 'right-sidebar-width',
  sessionInfoMetadataHeight: 'session-info-metadata-height',
  sessionFilesExpandedFolders: 'session-files-expanded',
  panelLayout: 'panel-layout',
  theme: 'theme',
  themeForcesDark: 'theme-forces-dark',
  agentTeams: 'agent-teams',
  recentWorkingDirs: 'recent-working-dirs',
  turnCardExpansion: 'turncard-expansion',
  lastSelectedSessionId: 'last-selected-session-id',
  lastSettingsSubpage: 'last-settings-subpage',
  showConnectionIcons: 'show-connection-icons',
  unsentForm: 'unsent-form',
  whatsNewLastSeenVersion: 'whats-new-last-seen-version',
} as const;

export type StorageKey = (typeof KEYS)[keyof typeof KEYS];

/** Checks a stored value. Every zod schema can be used as a `Shape`. */
export interface Shape<Value> {
  safeParse(value: unknown): { success: true; data: Value } | { success: false };
}

/**
 * Returns the stored value, or the fallback if there is none or it does not match the shape. `suffix` is the id of the
 * workspace or session to which the value belongs.
 */
export function get<Value, Fallback = Value>(
  key: StorageKey,
  shape: Shape<Value>,
  fallback: Fallback,
  suffix?: string | null,
): Value | Fallback {
  try {
    const text = localStorage.getItem(fullKey(key, suffix));
    const parsed = text === null ? null : shape.safeParse(JSON.parse(text));
    return parsed?.success ? parsed.data : fallback;
  } catch {
    return fallback; // invalid JSON, or local storage is not available
  }
}

export function set(key: StorageKey, value: unknown, suffix?: string | null): void {
  try {
    localStorage.setItem(fullKey(key, suffix), JSON.stringify(value));
  } catch (error) {
    console.warn(`[localStorage] Failed to set ${key}:`, error);
  }
}

/** Calls `listener` when another window sets the value. Returns a function that removes the listener. */
export function onChangeElsewhere(key: StorageKey, listener: () => void, suffix?: string | null): () => void {
  const hear = (event: StorageEvent) => event.key === fullKey(key, suffix) && listener();
  window.addEventListener('storage', hear);
  return () => window.removeEventListener('storage', hear);
}

function fullKey(key: StorageKey, suffix?: string | null): string {
  return suffix ? `zorva-${key}:${suffix}` : `zorva-${key}`;
}
