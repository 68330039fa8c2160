/*
 * Reads and writes the `diffViewer` entry of the preferences file, and checks what it reads,
 * because the file's content is not typed.
 */
import type { DiffViewerSettings } from '@zorva-agent/core';
import { z } from 'zod';
import { useSetting } from '@/hooks/use-setting.ts';

const preferencesShape = z.record(z.string(), z.unknown());
/**
 * Each field falls back on its own: an unknown `diffStyle` is dropped, while a valid
 * `disableBackground` beside it is kept.
 */
const settingsShape = z
  .object({
    diffStyle: z.enum(['unified', 'split']).optional().catch(undefined),
    disableBackground: z.boolean().optional().catch(undefined),
  })
  .catch({});

/**
 * The user's settings for diffs, which are stored in the preferences file. If that file is damaged, it is not
 * overwritten.
 */
export function useDiffViewerSettings() {
  return useSetting<Partial<DiffViewerSettings>>(readSettings, storeSettings);
}

async function readSettings(): Promise<Partial<DiffViewerSettings>> {
  return settingsShape.parse((await readPreferences()).diffViewer);
}

async function storeSettings(diffViewer: Partial<DiffViewerSettings>): Promise<void> {
  // Reads the file again just before writing, so that the other preferences are kept. If reading
  // or parsing fails, nothing is written.
  const preferences = { ...(await readPreferences()), diffViewer, updatedAt: Date.now() };
  const outcome = await window.appBridge.writePreferences(JSON.stringify(preferences, null, 2));
  if (!outcome.success) throw new Error(outcome.error);
}

async function readPreferences(): Promise<Record<string, unknown>> {
  const { content } = await window.appBridge.readPreferences();
  return preferencesShape.parse(JSON.parse(content));
}
