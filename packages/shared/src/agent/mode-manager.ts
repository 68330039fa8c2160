import type { PermissionMode } from '@zorva-agent/core';
import { nextPermissionMode, PERMISSION_MODE_CONFIG } from '../permissions/modes.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('agent');

// The mode of each session that has an agent. All agents of one session share it.

interface ModeState {
  mode: PermissionMode;
  listeners: Set<(mode: PermissionMode) => void>;
}

const sessions = new Map<string, ModeState>();

/** "ask" for a session whose mode nobody has set. */
export function getPermissionMode(sessionId: string): PermissionMode {
  return sessions.get(sessionId)?.mode ?? 'ask';
}

/** Tells the session's agents, also when it has that mode already. */
export function setPermissionMode(sessionId: string, mode: PermissionMode): void {
  const session = openSession(sessionId);
  session.mode = mode;
  log.debug(`Set permission mode to ${mode} for session ${sessionId}`);
  for (const tell of session.listeners) tell(mode);
}

/** Goes on to the next mode, and returns it. Fewer than two modes to choose from mean all of them. */
export function cyclePermissionMode(sessionId: string, enabledModes: readonly PermissionMode[] = []): PermissionMode {
  const next = nextPermissionMode(getPermissionMode(sessionId), enabledModes);
  setPermissionMode(sessionId, next);
  return next;
}

/**
 * For a new agent: sets the session's mode, and tells the agent of every later one. Returns what ends that. The mode is
 * forgotten with the session's last agent, and not before: a new one may have taken over.
 */
export function initializeModeState(
  sessionId: string,
  mode: PermissionMode,
  onChange: (mode: PermissionMode) => void,
): () => void {
  setPermissionMode(sessionId, mode);
  const { listeners } = openSession(sessionId);
  const listener = (changed: PermissionMode) => onChange(changed);
  listeners.add(listener);
  return () => {
    if (listeners.delete(listener) && listeners.size === 0) sessions.delete(sessionId);
  };
}

/** Tells the model its mode and the folders that it may always write to. */
export function formatSessionState(
  sessionId: string,
  { plansFolderPath, dataFolderPath }: { plansFolderPath?: string; dataFolderPath?: string } = {},
): string {
  return [
    '<session_state>',
    `sessionId: ${sessionId}`,
    `permissionMode: ${PERMISSION_MODE_CONFIG[getPermissionMode(sessionId)].displayName.toLowerCase()}`,
    ...(plansFolderPath ? [`plansFolderPath: ${plansFolderPath}`] : []),
    ...(dataFolderPath ? [`dataFolderPath: ${dataFolderPath}`] : []),
    '</session_state>',
  ].join('\n');
}

function openSession(sessionId: string): ModeState {
  const session = sessions.get(sessionId) ?? { mode: 'ask', listeners: new Set() };
  sessions.set(sessionId, session);
  return session;
}
