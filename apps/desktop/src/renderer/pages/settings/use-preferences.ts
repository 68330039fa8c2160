import { explainFailure } from '@zorva-agent/core/utils';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { z } from 'zod';
import { useDelayedSave } from '@/components/chat/delayed-save.ts';
import { reportFailure } from '@/lib/failure.ts';
import type { Profile } from '../../../shared/records.ts';
import { onWindowFocus, useLoaded } from './use-setting.ts';

const text = z.string().catch('');
const fileShape = z.object({
  name: text,
  timezone: text,
  language: text,
  notes: text,
  location: z.object({ city: text, country: text }).catch({ city: '', country: '' }),
});

/** Agents write the same file: only the fields that the user has typed in are saved, and all others follow the file. */
export function usePreferences() {
  const { value: file, error, reload } = useLoaded(readFile, onWindowFocus);
  const [unsaved, setUnsaved] = useState<Partial<Profile>>({});
  const hasFailed = useRef(false);
  const { schedule, flush } = useDelayedSave(save);

  async function save(changes: Partial<Profile>): Promise<void> {
    hasFailed.current = false;
    try {
      await window.appBridge.updateProfile(changes);
    } catch (failure) {
      hasFailed.current = true; // what was typed stays in the form, for the next try
      return reportFailure('個人設定を保存できませんでした', failure);
    }
    await reload();
    const saved = new Map(Object.entries(changes));
    setUnsaved((now) => Object.fromEntries(Object.entries(now).filter(([field, typed]) => saved.get(field) !== typed)));
  }

  function change(field: keyof Profile, value: string): void {
    const changes = { ...unsaved, [field]: value };
    setUnsaved(changes);
    schedule(changes);
  }

  const tryAgain = useEffectEvent(() => hasFailed.current && save(unsaved));
  useEffect(() => () => void tryAgain(), []);

  const form = file?.profile && { ...file.profile, ...unsaved };
  return { form, path: file?.path, error: error ?? file?.damage, change, flush, reload };
}

async function readFile(): Promise<{ path: string; profile?: Profile; damage?: string }> {
  const { content, path } = await window.appBridge.readPreferences();
  try {
    const parsed = fileShape.safeParse(JSON.parse(content.trim() || '{}'));
    if (!parsed.success) throw new Error('JSON のオブジェクトではありません');
    const { location, ...fields } = parsed.data;
    return { path, profile: { ...fields, ...location } };
  } catch (error) {
    return { path, damage: `${path} が破損しています: ${explainFailure(error)}` };
  }
}
