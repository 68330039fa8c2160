import { existsSync, mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { WINDOW_STATE_FILE } from '@zorva-agent/shared/directories';
import { atomicWriteFileSync, readJsonFileSync } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { mainLog } from './logger.ts';

const savedWindowSchema = z.object({
  type: z.literal('main').catch('main'),
  workspaceId: z.string(),
  bounds: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }),
  /** The window was opened in focused mode. */
  focused: z.boolean().optional(),
  /** The page's address: its query says which view it showed. */
  url: z.string().optional(),
});

const fileSchema = z.object({
  windows: z.array(z.unknown()),
  lastFocusedWorkspaceId: z.string().optional().catch(undefined),
});

export type SavedWindow = z.infer<typeof savedWindowSchema>;

export interface WindowState {
  windows: SavedWindow[];
  lastFocusedWorkspaceId?: string;
}

/** Never fails: the application has to end all the same. */
export function saveWindowState(state: WindowState): void {
  try {
    mkdirSync(dirname(WINDOW_STATE_FILE), { recursive: true, mode: 0o700 });
    atomicWriteFileSync(WINDOW_STATE_FILE, JSON.stringify(state, null, 2));
    mainLog.info('Saved window state:', state.windows.length, 'windows');
  } catch (error) {
    mainLog.error('Failed to save window state:', error);
  }
}

/** Null when there is none to be read. A record that makes no sense costs only its own window. */
export function loadWindowState(): WindowState | null {
  if (!existsSync(WINDOW_STATE_FILE)) return null;
  try {
    const { data } = fileSchema.safeParse(readJsonFileSync(WINDOW_STATE_FILE));
    if (!data) {
      mainLog.warn('Invalid window state file, ignoring');
      return null;
    }
    const windows = data.windows.flatMap((record) => savedWindowSchema.safeParse(record).data ?? []);
    mainLog.info('Loaded window state:', windows.length, 'windows');
    return { ...data, windows };
  } catch (error) {
    mainLog.error('Failed to load window state:', error);
    return null;
  }
}
