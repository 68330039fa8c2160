/*
 * Connects pages with the application's settings and with the user's preferences file. For each
 * simple setting it registers one channel that reads and one that changes, both built from the
 * same key. A change is checked, stored, announced to all windows and then followed by the
 * setting's own effect, in that order. The preferences can be replaced as a whole text or updated
 * field by field.
 */
import { existsSync, readFileSync } from 'node:fs';
import type { Settings } from '@zorva-agent/core';
import * as config from '@zorva-agent/shared/config';
import { mergeTexts, safeJsonParse, stripBom, writeJsonFileSync } from '@zorva-agent/shared/utils';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { PROFILE_FIELDS } from '../../shared/records.ts';
import { SETTING_CHANNELS } from '../../shared/setting-requests.ts';
import type { Bridge } from '../bridge.ts';
import { check, taking, text } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers, Services } from './types.ts';

/**
 * An emptied field arrives as empty text and becomes undefined, which stands for a cleared value.
 * A text such as `Kyoto` stays as it is.
 */
const profileField = text.transform((value) => value || undefined).optional();
const profileChanges = z.partialRecord(z.enum(PROFILE_FIELDS), profileField);

/** Registers the handlers that read and change the application's simple settings. */
export function handleSettings(bridge: Bridge, { windows, notifications, power }: Services): void {
  /** What else must happen when a setting changes. */
  const effects: { [Key in keyof Settings]?: (value: Settings[Key]) => Promise<void> | void } = {
    keepAwakeWhileRunning: () => power.update(),
    async notificationsEnabled(isOn) {
      if (!isOn) return;
      await notifications.showNotification('Notifications enabled', 'You will be notified when tasks complete.');
    },
  };
  // The type parameter ties the schema, the setter and the effect to one key, so that the value's
  // type fits all three.
  const handlersOf = <Key extends keyof Settings>(key: Key) => {
    const [get, set] = config.setting(key);
    const store = taking([config.settingSchemas[key]], (_, value) => {
      set(value);
      // Informs the windows immediately, because the watcher of the configuration file reports the change later.
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
      // Returning the promise makes the page's request wait for the effect, and a failure in it
      // rejects the request.
      return effects[key]?.(value);
    });
    return { get, store };
  };

  // `Object.keys` is typed as returning plain strings, hence the cast.
  for (const key of Object.keys(SETTING_CHANNELS) as (keyof Settings)[]) {
    const [read, change] = SETTING_CHANNELS[key];
    const { get, store } = handlersOf(key);
    bridge.handle(read, get);
    bridge.handle(change, store);
  }
}

export function preferencesHandlers() {
  return {
    [IPC_CHANNELS.PREFERENCES_READ]: () => {
      const path = config.getPreferencesPath();
      const exists = existsSync(path);
      // A missing file is presented as an empty object, and `exists` tells the page the
      // difference.
      return { content: exists ? stripBom(readFileSync(path, 'utf8')) : '{}', exists, path };
    },
    [IPC_CHANNELS.PREFERENCES_WRITE]: taking([text], (_, content) =>
      asOutcome('Failed to save the preferences', () => {
        // The text is parsed and checked before the write begins, so content such as `5` leaves
        // the file untouched. The loose object keeps fields that the schema does not name.
        writeJsonFileSync(config.getPreferencesPath(), check(z.looseObject({}), safeJsonParse(content)));
      }),
    ),
    [IPC_CHANNELS.PREFERENCES_UPDATE_PROFILE]: taking([profileChanges, text.optional()], (_, changes, readNotes) => {
      const { city, country, ...fields } = changes;
      if ('notes' in fields && readNotes !== undefined) {
        // Merges three versions: the notes as the page read them, as the page changed them, and as
        // they are stored now. An edit made elsewhere in the meantime is thus taken into account.
        fields.notes = mergeTexts(readNotes, fields.notes ?? '', config.loadPreferences().notes ?? '') || undefined;
      }
      // Tests for the key and not for the value, because a cleared city is present but undefined.
      // Clearing only the city gives a location with `city` alone, and the country is not
      // mentioned.
      const location = { ...('city' in changes && { city }), ...('country' in changes && { country }) };
      config.updatePreferences({ ...fields, ...(Object.keys(location).length > 0 && { location }) });
    }),
  } satisfies Partial<Handlers>;
}
