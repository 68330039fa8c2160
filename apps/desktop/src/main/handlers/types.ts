import type { Shell } from '@zorva-agent/shell';
import type { RequestChannel } from '../../shared/requests.ts';
import type { Handler } from '../bridge.ts';
import type { Notifications } from '../notifications.ts';
import type { PowerManager } from '../power-manager.ts';
import type { SessionManager } from '../sessions/session-manager.ts';
import type { Updater } from '../updates/updater.ts';
import type { WindowManager } from '../window-manager.ts';

/** The services of the main process that handlers use. They exist as long as the application runs. */
export interface Services {
  shell: Shell;
  windows: WindowManager;
  sessions: SessionManager;
  notifications: Notifications;
  power: PowerManager;
  updates: Updater;
  quit(): Promise<void>;
}

/**
 * The handlers of all channels. Each file in this folder returns the handlers for one subject, and `satisfies
 * Partial<Handlers>` checks their types.
 */
export type Handlers = { [Channel in RequestChannel]: Handler<Channel> };
