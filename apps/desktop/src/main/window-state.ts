import { existsSync } from 'node:fs';
import { isRecord } from '@zorva-agent/core/utils';
import { ensureInstanceDir, WINDOW_STATE_FILE } from '@zorva-agent/shared/directories';
import { atomicWriteFileSync, readJsonFileSync } from '@zorva-agent/shared/utils';
import type { Bounds } from '@zorva-agent/shell';
import { mainLog } from './logger.ts';

export interface SavedWindow {
  type: 'main';
  workspaceId: string;
  /** The place and size that the window has when it is not maximized. */
  bounds: Bounds;
  isMaximized?: boolean;
  /** True if the window shows one session without sidebars. */
  focused?: boolean;
  /** The page's address. Its query contains the view that the page showed. */
  url?: string;
}

export interface WindowState {
  windows: SavedWindow[];
  lastFocusedWorkspaceId?: string;
}

/** The size of a new window if no other size is stored for it. */
export const USUAL_SIZE = { width: 1400, height: 900 };

/** Saves which windows are open. Never fails, because the application must be able to quit. */
export function saveWindowState(state: WindowState): void {
  try {
    ensureInstanceDir();
    atomicWriteFileSync(WINDOW_STATE_FILE, JSON.stringify(state, null, 2));
    mainLog.info('Saved window state:', state.windows.length, 'windows');
  } catch (error) {
    mainLog.error('Failed to save window state:', error);
  }
}

/**
 * Returns null if the file does not exist or cannot be read. If the entry of one window is invalid, leaves out only
 * that window.
 */
export function loadWindowState(): WindowState | null {
  if (!existsSync(WINDOW_STATE_FILE)) return null;
  try {
    const state: unknown = readJsonFileSync(WINDOW_STATE_FILE);
    if (!isRecord(state) || !Array.isArray(state.windows)) {
      mainLog.warn('Invalid window state file, ignoring');
      return null;
    }
    const windows = state.windows.filter(isSavedWindow);
    const last = state.lastFocusedWorkspaceId;
    mainLog.info('Loaded window state:', windows.length, 'windows');
    return { windows, ...(typeof last === 'string' && { lastFocusedWorkspaceId: last }) };
  } catch (error) {
    mainLog.error('Failed to load window state:', error);
    return null;
  }
}

// Checks the fields without a schema library. This code runs before the browser starts, and loading such a library
// takes too long.

function isSavedWindow(record: unknown): record is SavedWindow {
  if (!isRecord(record) || !isRecord(record.bounds)) return false;
  const { workspaceId, focused = false, isMaximized = false, url = '' } = record;
  const { x, y, width, height } = record.bounds;
  return (
    [workspaceId, url].every((text) => typeof text === 'string') &&
    [x, y, width, height].every(Number.isFinite) &&
    [focused, isMaximized].every((flag) => typeof flag === 'boolean')
  );
}
