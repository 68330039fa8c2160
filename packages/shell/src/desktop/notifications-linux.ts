import type { Application } from './application.ts';
import { connectSessionBus, type SessionBus } from './session-bus.ts';

export interface Notification {
  /** A new notification replaces an earlier one with the same key. */
  key: string;
  title: string;
  body: string;
  /**
   * The text for what a click does, such as "Open". Some desktops show a button with this text, and ignore clicks
   * elsewhere.
   */
  action: string;
}

const name = 'org.freedesktop.Notifications';
const service = { destination: name, path: '/org/freedesktop/Notifications', interface: name };

interface Connection {
  bus: SessionBus;
  /** Whether the desktop reads a notification's text as markup, so that `<` must be escaped. */
  hasMarkup: boolean;
}

/** Shows notifications through the service of a Linux desktop, with the application's name and icon. */
export class DesktopNotifications {
  readonly #app: Pick<Application, 'id' | 'name' | 'icon'>;
  readonly #shown = new Map<string, { id: number; onClick: () => void }>();
  #connection: Promise<Connection | null> | undefined;

  constructor(app: Pick<Application, 'id' | 'name' | 'icon'>) {
    this.#app = app;
  }

  /** Returns false if the desktop has no notification service. */
  async show({ key, title, body, action }: Notification, onClick: () => void): Promise<boolean> {
    const connection = await (this.#connection ??= this.#connect());
    if (!connection) {
      this.#connection = undefined; // the next call tries again, because the desktop may still be starting
      return false;
    }
    const { bus, hasMarkup } = connection;
    const { id: appId, name: appName, icon = '' } = this.#app;
    const [id] = await bus.call({
      ...service,
      member: 'Notify',
      signature: 'susssasa{sv}i',
      body: [
        appName,
        this.#shown.get(key)?.id ?? 0,
        icon,
        title,
        hasMarkup ? escapeMarkup(body) : body,
        ['default', action],
        { 'desktop-entry': new bus.library.Variant('s', appId) },
        -1,
      ],
    });
    this.#shown.set(key, { id: Number(id), onClick });
    return true;
  }

  async withdraw(key: string): Promise<void> {
    const id = this.#shown.get(key)?.id;
    const connection = await this.#connection;
    if (id === undefined || !connection) return;
    this.#shown.delete(key);
    await connection.bus.call({ ...service, member: 'CloseNotification', signature: 'u', body: [id] });
  }

  /** Removes all notifications, because clicks on them have no effect after the application has ended. */
  async dispose(): Promise<void> {
    await Promise.allSettled([...this.#shown.keys()].map((key) => this.withdraw(key)));
    (await this.#connection)?.bus.disconnect();
  }

  async #connect(): Promise<Connection | null> {
    const bus = process.platform === 'linux' ? await connectSessionBus() : null;
    if (!bus) return null;
    try {
      const [capabilities] = await bus.call({ ...service, member: 'GetCapabilities' });
      await bus.hear(`type='signal',interface='${name}'`);
      bus.connection.on('message', ({ interface: from, member, body: [id] }) => {
        const entry = [...this.#shown].find(([, shown]) => shown.id === id);
        if (from !== name || !entry) return;
        if (member === 'ActionInvoked') entry[1].onClick();
        if (member === 'NotificationClosed') this.#shown.delete(entry[0]);
      });
      return { bus, hasMarkup: Array.isArray(capabilities) && capabilities.includes('body-markup') };
    } catch {
      bus.disconnect(); // the desktop has no such service
      return null;
    }
  }
}

function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
