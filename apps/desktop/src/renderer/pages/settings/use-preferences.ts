import { explainFailure } from '@zorva-agent/core/utils';
import { z } from 'zod';
import { createEditsAtom } from '@/atoms/edits.ts';
import { useEditedFields } from '@/hooks/use-edited-fields.ts';
import { useLoaded } from '@/hooks/use-setting.ts';
import { onWindowFocus } from '@/lib/window-events.ts';
import type { Profile } from '../../../shared/records.ts';

const text = z.string().catch('');
const fileShape = z.object({
  name: text,
  timezone: text,
  language: text,
  notes: text,
  location: z.object({ city: text, country: text }).catch({ city: '', country: '' }),
});

const editsAtom = createEditsAtom<Profile>();

/**
 * Reads and saves the preferences file, in which users describe themselves to the agents. Agents may change the file
 * too.
 */
export function usePreferences() {
  const { value: file, error, reload } = useLoaded(readFile, onFileChange);
  const fields = useEditedFields({
    editsAtom,
    stored: file?.profile,
    async save(changes, read) {
      await window.appBridge.updateProfile(changes, read.notes);
      await reload();
    },
    failureTitle: '個人設定を保存できませんでした',
  });
  return { ...fields, path: file?.path, error: error ?? file?.damage, reload };
}

/**
 * Reads the file again when a setting changes or the window gets the focus. The focus matters because the user may have
 * repaired a damaged file in another program, and no event reports that.
 */
function onFileChange(reload: () => void) {
  const endings = [window.appBridge.onSettingsChanged(reload), onWindowFocus(reload)];
  return () => endings.forEach((end) => end());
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
