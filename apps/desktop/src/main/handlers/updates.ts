import { getDismissedUpdateVersion, setDismissedUpdateVersion } from '@zorva-agent/shared/config';
import { APP_VERSION } from '@zorva-agent/shared/version';
import { IPC_CHANNELS } from '../../shared/channels.ts';
import { taking, text } from './arguments.ts';
import { notBuiltYet } from './replies.ts';
import type { Handlers } from './types.ts';

export function updateHandlers() {
  return {
    [IPC_CHANNELS.UPDATE_GET_INFO]: () => ({
      available: false,
      currentVersion: APP_VERSION,
      latestVersion: null,
      downloadState: 'idle',
      downloadProgress: 0,
    }),
    [IPC_CHANNELS.UPDATE_CHECK]: notBuiltYet,
    [IPC_CHANNELS.UPDATE_INSTALL]: notBuiltYet,
    [IPC_CHANNELS.UPDATE_DISMISS]: taking([text], (_, version) => setDismissedUpdateVersion(version)),
    [IPC_CHANNELS.UPDATE_GET_DISMISSED]: getDismissedUpdateVersion,
  } satisfies Partial<Handlers>;
}
