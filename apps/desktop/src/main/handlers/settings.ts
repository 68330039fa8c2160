import { existsSync, readFileSync } from 'node:fs';
import * as config from '@zorva-agent/shared/config';
import { safeJsonParse, stripBom, writeJsonFileSync } from '@zorva-agent/shared/utils';
import { thinkingLevel } from '@zorva-agent/shared/validation';
import * as z from 'zod';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { check, flag, taking, text } from './arguments.ts';
import { asOutcome } from './replies.ts';
import type { Handlers, Services } from './types.ts';

const profileField = text.transform((value) => value || undefined).optional();
const profileChanges = z.object({
  name: profileField,
  timezone: profileField,
  language: profileField,
  city: profileField,
  country: profileField,
  notes: profileField,
});

export function settingsHandlers({ windows, notifications }: Services) {
  // The watcher tells of it too, but later, and only once a window shows a workspace.
  const setter = <Value>(schema: z.ZodType<Value>, set: (value: Value) => void) =>
    taking([schema], (_, value) => {
      set(value);
      windows.broadcastToAll(IPC_CHANNELS.SETTINGS_CHANGED);
    });
  const setNotificationsEnabled = setter(flag, config.setNotificationsEnabled);

  return {
    [IPC_CHANNELS.INPUT_GET_AUTO_CAPITALISATION]: config.getAutoCapitalisation,
    [IPC_CHANNELS.INPUT_SET_AUTO_CAPITALISATION]: setter(flag, config.setAutoCapitalisation),
    [IPC_CHANNELS.INPUT_GET_SEND_MESSAGE_KEY]: config.getSendMessageKey,
    [IPC_CHANNELS.INPUT_SET_SEND_MESSAGE_KEY]: setter(z.enum(['enter', 'cmd-enter']), config.setSendMessageKey),
    [IPC_CHANNELS.INPUT_GET_SPELL_CHECK]: config.getSpellCheck,
    [IPC_CHANNELS.INPUT_SET_SPELL_CHECK]: setter(flag, config.setSpellCheck),
    [IPC_CHANNELS.APPEARANCE_GET_RICH_TOOL_DESCRIPTIONS]: config.getRichToolDescriptions,
    [IPC_CHANNELS.APPEARANCE_SET_RICH_TOOL_DESCRIPTIONS]: setter(flag, config.setRichToolDescriptions),
    [IPC_CHANNELS.THEME_GET_COLOR_THEME]: config.getColorTheme,
    [IPC_CHANNELS.THEME_SET_COLOR_THEME]: setter(text, config.setColorTheme),
    [IPC_CHANNELS.SETTINGS_GET_DEFAULT_THINKING_LEVEL]: config.getDefaultThinkingLevel,
    [IPC_CHANNELS.SETTINGS_SET_DEFAULT_THINKING_LEVEL]: setter(thinkingLevel, config.setDefaultThinkingLevel),
    [IPC_CHANNELS.NOTIFICATION_GET_ENABLED]: config.getNotificationsEnabled,
    [IPC_CHANNELS.NOTIFICATION_SET_ENABLED]: async (page, isEnabled) => {
      setNotificationsEnabled(page, isEnabled);
      if (!isEnabled) return;
      await notifications.showNotification('Notifications enabled', 'You will be notified when tasks complete.');
    },

    [IPC_CHANNELS.PREFERENCES_READ]: () => {
      const path = config.getPreferencesPath();
      const exists = existsSync(path);
      return { content: exists ? stripBom(readFileSync(path, 'utf8')) : '{}', exists, path };
    },
    [IPC_CHANNELS.PREFERENCES_WRITE]: taking([text], (_, content) =>
      asOutcome('Failed to save the preferences', () => {
        writeJsonFileSync(config.getPreferencesPath(), check(z.looseObject({}), safeJsonParse(content)));
      }),
    ),
    [IPC_CHANNELS.PREFERENCES_UPDATE_PROFILE]: taking([profileChanges], (_, changes) => {
      const { city, country, ...fields } = changes;
      const location = { ...('city' in changes && { city }), ...('country' in changes && { country }) };
      config.updatePreferences({ ...fields, ...(Object.keys(location).length > 0 && { location }) });
    }),

    [IPC_CHANNELS.DRAFTS_GET]: taking([text], (_, sessionId) => config.getSessionDraft(sessionId)),
    [IPC_CHANNELS.DRAFTS_SET]: taking([text, text], (_, sessionId, draft) => config.setSessionDraft(sessionId, draft)),
    [IPC_CHANNELS.DRAFTS_DELETE]: taking([text], (_, sessionId) => config.deleteSessionDraft(sessionId)),
    [IPC_CHANNELS.DRAFTS_GET_ALL]: config.getAllSessionDrafts,
  } satisfies Partial<Handlers>;
}
