import { getDismissedUpdateVersion, setDismissedUpdateVersion } from '@zorva-agent/shared/config';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { taking, text } from './arguments.ts';
import type { Handlers, Services } from './types.ts';

export function updateHandlers({ updates }: Services) {
  return {
    [IPC_CHANNELS.UPDATE_GET_INFO]: () => updates.getUpdateInfo(),
    [IPC_CHANNELS.UPDATE_CHECK]: () => updates.checkForUpdates(),
    [IPC_CHANNELS.UPDATE_INSTALL]: () => updates.installUpdate(),
    [IPC_CHANNELS.UPDATE_DISMISS]: taking([text], (_, version) => setDismissedUpdateVersion(version)),
    [IPC_CHANNELS.UPDATE_GET_DISMISSED]: getDismissedUpdateVersion,
  } satisfies Partial<Handlers>;
}
