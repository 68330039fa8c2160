import type { PermissionMode } from '@zorva-agent/core';
import { nextPermissionMode, PERMISSION_MODE_CONFIG } from '../permissions/modes.ts';
import { createLogger } from '../utils/index.ts';

const log = createLogger('agent');

// The permission mode of each session that has an agent. All agents of a session share it.

interface ModeState {
  mode: PermissionMode;
  listeners: Set<(mode: PermissionMode) => void>;
}

const sessions = new Map<string, ModeState>();

/** Returns "ask" for a session without a mode. */
export function getPermissionMode(sessionId: string): PermissionMode {
  return sessions.get(sessionId)?.mode ?? 'ask';
}

/** Sets the session's mode and notifies its agents, even if the mode is the same. */
export function setPermissionMode(sessionId: string, mode: PermissionMode): void {
  const session = openSession(sessionId);
  session.mode = mode;
  log.debug(`Set permission mode to ${mode} for session ${sessionId}`);
  for (const tell of session.listeners) tell(mode);
}

/** Switches to the next mode and returns it. With fewer than two enabled modes, it cycles through all modes. */
export function cyclePermissionMode(sessionId: string, enabledModes: readonly PermissionMode[] = []): PermissionMode {
  const next = nextPermissionMode(getPermissionMode(sessionId), enabledModes);
  setPermissionMode(sessionId, next);
  return next;
}

/**
 * Sets the session's mode for a new agent, and calls `onChange` at every later change. Returns a function that removes
 * the agent. The mode is kept until the session's last agent is removed, because a new agent may already use it.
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

/** Describes the session to the model: its mode, and the folders that it may always write to. */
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
