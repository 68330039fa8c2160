import type { DiffViewerSettings } from '@zorva-agent/core';
import { useEffect, useState } from 'react';
import { z } from 'zod';

const preferencesShape = z.record(z.string(), z.unknown());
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
  const [settings, setSettings] = useState<Partial<DiffViewerSettings>>({});

  useEffect(() => {
    readPreferences().then(
      ({ diffViewer }) => setSettings(settingsShape.parse(diffViewer)),
      (error: unknown) => console.warn('[ChatDisplay] Failed to read the diff viewer settings:', error),
    );
  }, []);

  function change(diffViewer: DiffViewerSettings): void {
    setSettings(diffViewer);
    store(diffViewer).catch((error) => console.warn('[ChatDisplay] Failed to store the diff viewer settings:', error));
  }

  return [settings, change] as const;
}

async function readPreferences(): Promise<Record<string, unknown>> {
  const { content } = await window.appBridge.readPreferences();
  return preferencesShape.parse(JSON.parse(content));
}

async function store(diffViewer: DiffViewerSettings): Promise<void> {
  const preferences = { ...(await readPreferences()), diffViewer, updatedAt: Date.now() };
  const outcome = await window.appBridge.writePreferences(JSON.stringify(preferences, null, 2));
  if (!outcome.success) throw new Error(outcome.error);
}
