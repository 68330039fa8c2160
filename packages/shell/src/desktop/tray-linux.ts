import type { Variant } from '@jellybrick/dbus-next';
import { readPng, shrink } from './png.ts';
import { connectSessionBus, type SessionBus } from './session-bus.ts';
import type { TrayItem, TrayOptions } from './tray-options.ts';

// The icon and its menu are two objects on the D-Bus session bus. Desktop panels find them through a service called the
// watcher, with which icons and panels register.

const itemPath = '/StatusNotifierItem';
const itemInterface = 'org.kde.StatusNotifierItem';
const menuPath = '/MenuBar';
const menuInterface = 'com.canonical.dbusmenu';
const watcher = 'org.kde.StatusNotifierWatcher';

export class LinuxTray {
  isShown = false;
  readonly #bus: Promise<SessionBus | null>;

  constructor(options: TrayOptions, click: (index: number) => void) {
    const icon = options.icon === undefined ? [] : [iconPixels(options.icon)];
    this.#bus = connectSessionBus();
    const start = async () => {
      const bus = await this.#bus;
      if (!bus) return;
      serveItem(bus, options, icon);
      serveMenu(bus, options.menu, click);
      await this.#followPanels(bus);
    };
    // `start` fails only if the connection to the bus ends. The icon then disappears too.
    start().catch(() => (this.isShown = false));
  }

  remove(): void {
    void this.#bus.then((bus) => bus?.disconnect());
  }

  async #followPanels(bus: SessionBus): Promise<void> {
    const ask = (service: string, member: string, ...body: string[]) =>
      bus.call({
        destination: watcher,
        path: '/StatusNotifierWatcher',
        interface: service,
        member,
        signature: 's'.repeat(body.length),
        body,
      });
    const update = async (isNewWatcher: boolean) => {
      try {
        if (isNewWatcher) await ask(watcher, 'RegisterStatusNotifierItem', itemPath);
        const [hasPanel] = await ask(
          'org.freedesktop.DBus.Properties',
          'Get',
          watcher,
          'IsStatusNotifierHostRegistered',
        );
        this.isShown = hasPanel instanceof bus.library.Variant && hasPanel.value === true;
      } catch {
        this.isShown = false; // no watcher runs
      }
    };
    bus.connection.on('message', (message) => {
      // A watcher that has just started does not know the icon yet, so the icon registers again. A watcher also reports
      // when a panel starts or ends.
      if (message.member === 'NameOwnerChanged' && message.body[0] === watcher) void update(true);
      if (message.interface === watcher) void update(false);
    });
    await bus.hear(`type='signal',member='NameOwnerChanged',arg0='${watcher}'`);
    await bus.hear(`type='signal',interface='${watcher}'`);
    await update(true);
  }
}

function serveItem(bus: SessionBus, options: TrayOptions, icon: Pixels[]): void {
  const { Variant } = bus.library;
  const properties = {
    Category: new Variant('s', 'ApplicationStatus'),
    Id: new Variant('s', options.id),
    Title: new Variant('s', options.title),
    Status: new Variant('s', 'Active'),
    IconName: new Variant('s', ''),
    IconPixmap: new Variant('a(iiay)', icon),
    ToolTip: new Variant('(sa(iiay)ss)', ['', [], options.tooltip, '']),
    ItemIsMenu: new Variant('b', false),
    Menu: new Variant('o', menuPath),
  };
  serve(bus, itemPath, itemInterface, properties, {
    Activate: { inSignature: 'ii', run: () => afterReply(options.onActivate) },
  });
}

/** Offers the menu on the bus. In the protocol, id 0 is the menu itself, and its items have the ids from 1. */
function serveMenu(bus: SessionBus, items: TrayItem[], click: (index: number) => void): void {
  const { Message, Variant } = bus.library;

  function describe(id: number): Record<string, Variant> {
    const item = items[id - 1];
    if (!item) return { 'children-display': new Variant('s', 'submenu') };
    if (item.kind === 'separator') return { type: new Variant('s', 'separator') };
    // Doubles each underscore, because a single one would turn the next letter into a keyboard shortcut.
    const label = new Variant('s', item.label.replaceAll('_', '__'));
    if (item.kind === 'action') return { label };
    const state = new Variant('i', item.isChecked ? 1 : 0);
    return { label, 'toggle-type': new Variant('s', 'checkmark'), 'toggle-state': state };
  }
  function layout(id: number): unknown[] {
    const children = id === 0 ? items.map((_, index) => new Variant('(ia{sv}av)', layout(index + 1))) : [];
    return [id, describe(id), children];
  }
  function handleEvent(id: number, event: string): void {
    if (event !== 'clicked') return;
    afterReply(() => {
      click(id - 1);
      if (items[id - 1]?.kind !== 'check') return;
      const change = [[[id, describe(id)]], []];
      const signature = 'a(ia{sv})a(ias)';
      bus.connection.send(Message.newSignal(menuPath, menuInterface, 'ItemsPropertiesUpdated', signature, change));
    });
  }

  const properties = {
    Version: new Variant('u', 3),
    Status: new Variant('s', 'normal'),
    TextDirection: new Variant('s', 'ltr'),
    IconThemePath: new Variant('as', []),
  };
  serve(bus, menuPath, menuInterface, properties, {
    GetLayout: { inSignature: 'iias', outSignature: 'u(ia{sv}av)', run: (id: number) => [1, layout(id)] },
    GetGroupProperties: {
      inSignature: 'aias',
      outSignature: 'a(ia{sv})',
      run: (ids: number[]) =>
        (ids.length > 0 ? ids : items.map((_, index) => index + 1)).map((id) => [id, describe(id)]),
    },
    GetProperty: { inSignature: 'is', outSignature: 'v', run: (id: number, name: string) => describe(id)[name] },
    Event: { inSignature: 'isvu', run: handleEvent },
    EventGroup: {
      inSignature: 'a(isvu)',
      outSignature: 'ai',
      run(events: [number, string][]) {
        for (const [id, event] of events) handleEvent(id, event);
        return [];
      },
    },
    AboutToShow: { inSignature: 'i', outSignature: 'b', run: () => false },
    AboutToShowGroup: { inSignature: 'ai', outSignature: 'aiai', run: () => [[], []] },
  });
}

/**
 * Runs a click's action after the D-Bus call has ended. During the call, the library would catch the application's
 * errors and send them to the panel.
 */
function afterReply(run: () => void): void {
  setImmediate(run);
}

interface Method {
  inSignature: string;
  outSignature?: string;
  run: (...values: never[]) => unknown;
}

/** Offers an object on the bus. Its properties never change. */
function serve(
  { connection, library }: SessionBus,
  path: string,
  name: string,
  properties: Record<string, Variant>,
  methods: Record<string, Method>,
): void {
  const { Interface } = library.interface;
  class Served extends Interface {
    constructor() {
      super(name);
      // The library creates empty fields with these names. They would hide the fields that `configureMembers` sets.
      delete this.$properties;
      delete this.$methods;
      delete this.$signals;
      for (const [member, { value }] of Object.entries(properties)) Object.defineProperty(this, member, { value });
    }
  }
  for (const [member, { run }] of Object.entries(methods)) {
    Object.defineProperty(Served.prototype, member, { value: run });
  }
  Served.configureMembers({
    properties: Object.fromEntries(
      Object.entries(properties).map(([member, { signature }]) => [member, { signature, access: 'read' }]),
    ),
    methods,
  });
  connection.export(path, new Served());
}

type Pixels = [width: number, height: number, argb: Buffer];

/**
 * Returns the icon with at most 48 pixels in width and height. Panels draw small icons, and a larger picture takes
 * longer to send.
 */
function iconPixels(file: string): Pixels {
  const { width, height, pixels } = shrink(readPng(file), 48);
  for (let at = 0; at < pixels.length; at += 4) {
    const rgba = pixels.readUInt32BE(at);
    pixels.writeUInt32BE(((rgba << 24) | (rgba >>> 8)) >>> 0, at);
  }
  return [width, height, pixels];
}
