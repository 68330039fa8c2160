import type { Shell } from '@zorva-agent/shell';
import type { RequestChannel } from '../../shared/requests.ts';
import type { Handler } from '../bridge.ts';
import type { Notifications } from '../notifications.ts';
import type { PowerManager } from '../power-manager.ts';
import type { SessionManager } from '../sessions/session-manager.ts';
import type { Updater } from '../updates/updater.ts';
import type { WindowManager } from '../window-manager.ts';

/** The long-lived services of the main process, as the handlers get them. */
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
 * The handlers of all channels. Each file in this folder contains the handlers for one subject, and checks them with
 * `satisfies Partial<Handlers>`.
 */
export type Handlers = { [Channel in RequestChannel]: Handler<Channel> };
