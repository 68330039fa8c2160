/*
 * Runs the real tray against a private D-Bus session bus, with a watcher from the test in place of
 * the desktop's. A tray that registers with the watcher has its bus name stored in `items`, and
 * `ask` then calls that name as a panel would. So the tests see both sides: what `createTray`
 * reports to the application, and what the tray answers over the bus. Trays and connections put
 * their own removal into `cleanUps`, which is emptied after each test, while the bus and the
 * temporary folder last for the whole run.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import { connectToBus, hasBusDaemon, type PrivateBus, startPrivateBus } from './private-bus.ts';
import type { TrayOptions } from './tray-options.ts';
import { createTray } from './tray.ts';

const dir = mkdtempSync(join(tmpdir(), 'tray-'));
const cleanUps: (() => void)[] = [];

// `splice(0)` empties the list while it returns the entries, so no clean-up is repeated after the
// next test. The first test already calls `remove` and `stop` itself, so both must bear a second
// call here.
afterEach(() => {
  for (const cleanUp of cleanUps.splice(0)) cleanUp();
});
afterAll(() => rmSync(dir, { recursive: true }));

function create(options: Partial<TrayOptions> = {}) {
  const tray = createTray({ id: 'app', title: 'App', tooltip: 'Runs', menu: [], onActivate: () => {}, ...options });
  cleanUps.push(() => tray.remove());
  return tray;
}

describe.skipIf(!hasBusDaemon())('on a Linux desktop (needs dbus-daemon)', () => {
  let privateBus: PrivateBus;
  beforeAll(async () => {
    privateBus = await startPrivateBus();
    // The address has to be in the environment before a test creates a tray, because `createTray`
    // has no option for it.
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', privateBus.address);
  });
  afterAll(() => privateBus.stop());

  test('is shown exactly while a panel draws it, whichever of them starts first', async () => {
    const tray = create();
    const first = await startWatcher({ hasPanel: false });
    await expect.poll(() => first.answers).toBeGreaterThan(0);
    await first.ask('/MenuBar', 'com.canonical.dbusmenu', 'AboutToShow', 'i', 0); // messages arrive in order, so the tray has received the watcher's answer before this call
    // A running watcher is not enough: this one has answered that there is no panel.
    expect(tray.isShown).toBe(false);
    first.addPanel();
    await expect.poll(() => tray.isShown).toBe(true);
    // Disconnecting gives up the watcher's bus name, which is how the tray can notice that the
    // desktop's side is gone.
    first.stop();
    await expect.poll(() => tray.isShown).toBe(false);

    // No new tray is created here. The same one has to find the second watcher and register again
    // by itself.
    const second = await startWatcher({ hasPanel: true });
    await expect.poll(() => tray.isShown).toBe(true);
    expect(second.items).not.toHaveLength(0);
    tray.remove();
    // Needs no polling, because `createTray` combines the icon's state with its own `isRemoved`
    // flag, which `remove` sets at once.
    expect(tray.isShown).toBe(false);
    await expect(second.ask('/MenuBar', 'com.canonical.dbusmenu', 'AboutToShow', 'i', 0)).rejects.toThrow();
  });

  test('a panel finds the picture and the menu, and its clicks arrive', async () => {
    const icon = join(dir, 'icon.png');
    const greyWithAlpha =
      'iVBORw0KGgoAAAANSUhEUgAAAAIAAAACCAQAAADYv8WvAAAAEklEQVR42mNg+P+fgZmdudUJABB7AtN4Z8j8AAAAAElFTkSuQmCC';
    writeFileSync(icon, Buffer.from(greyWithAlpha, 'base64'));
    const clicks: unknown[] = [];
    create({
      icon,
      menu: [
        { kind: 'action', label: 'Show my_window', onClick: () => clicks.push('show') },
        { kind: 'separator' },
        { kind: 'check', label: 'Start at login', isChecked: false, onToggle: (isChecked) => clicks.push(isChecked) },
      ],
      onActivate: () => clicks.push('activate'),
    });
    const { items, ask, library } = await startWatcher({ hasPanel: true });
    await expect.poll(() => items).not.toHaveLength(0);

    const itemName = 'org.kde.StatusNotifierItem';
    // `ask` returns the reply's list of values, here a single dictionary, so the expected value is
    // a list with one object. `toMatchObject` ignores properties that are not named. The picture's
    // 16 bytes are 2 × 2 pixels of four bytes each.
    expect(await ask('/StatusNotifierItem', 'org.freedesktop.DBus.Properties', 'GetAll', 's', itemName)).toMatchObject([
      {
        Id: 'app',
        Menu: '/MenuBar',
        ToolTip: ['', [], 'Runs', ''],
        IconPixmap: [[2, 2, Buffer.from('ff000000000000008207070783080808', 'hex')]],
      },
    ]);
    const menuName = 'com.canonical.dbusmenu';
    const loginItem = { label: 'Start at login', 'toggle-type': 'checkmark', 'toggle-state': 0 };
    // The ids are the positions in the menu plus one, because 0 is the root. The underscore is
    // doubled because a single one would mark the next letter as the access key.
    const children = [
      [1, { label: 'Show my__window' }, []],
      [2, { type: 'separator' }, []],
      [3, loginItem, []],
    ];
    // Asks for the children of the root (0) at every depth (-1), with all properties (empty list).
    // The reply begins with the layout's revision, here 1.
    const layout = await ask('/MenuBar', menuName, 'GetLayout', 'iias', 0, -1, []);
    expect(layout).toEqual([1, [0, { 'children-display': 'submenu' }, children]]);

    await ask('/StatusNotifierItem', itemName, 'Activate', 'ii', 0, 0);
    const clickData = new library.Variant('s', '');
    // The check item starts as false, so three clicks on id 3 report true, false and true. Each
    // call is awaited before the next, which keeps the order of `clicks` predictable.
    for (const id of [1, 3, 3, 3]) await ask('/MenuBar', menuName, 'Event', 'isvu', id, 'clicked', clickData, 0);
    await expect.poll(() => clicks).toEqual(['activate', 'show', true, false, true]);
    // After three toggles the item is checked, so the panel must now read 1 where the layout said
    // 0. The tray reads this from the copy of the menu that `createTray` changes on each click.
    expect(await ask('/MenuBar', menuName, 'GetGroupProperties', 'aias', [3], [])).toEqual([
      [[3, { ...loginItem, 'toggle-state': 1 }]],
    ]);
  });

  /** Starts a stand-in for the desktop's watcher, the service with which tray icons register. */
  async function startWatcher({ hasPanel }: { hasPanel: boolean }) {
    const bus = await connectToBus();
    cleanUps.push(bus.disconnect);
    const { Message, Variant } = bus.library;
    const items: string[] = [];
    // `answers` is a number that the handler below increases, so tests must read it through this
    // object. A destructured copy would stay at 0. `items` and `ask` can be destructured, because
    // they share one array and do not use `this`.
    const watcher = {
      /** The bus names of the icons that have registered. */
      items,
      /** How many times the watcher has told an icon whether there is a panel. */
      answers: 0,
      stop: bus.disconnect,
      library: bus.library,
      addPanel() {
        // Set before the signal is sent, so that a tray that asks again on the signal is told
        // true.
        hasPanel = true;
        const name = 'org.kde.StatusNotifierWatcher';
        bus.connection.send(Message.newSignal('/StatusNotifierWatcher', name, 'StatusNotifierHostRegistered'));
      },
      ask: async (path: string, service: string, member: string, signature: string, ...body: unknown[]) =>
        plain(await bus.call({ destination: items[0], path, interface: service, member, signature, body })),
    };
    bus.connection.addMethodHandler((call) => {
      if (call.member === 'RegisterStatusNotifierItem') {
        items.push(call.sender);
        bus.connection.send(Message.newMethodReturn(call));
      } else {
        // Every call other than a registration gets this same answer, a boolean in a variant,
        // which is the form of a reply to a property's `Get`.
        bus.connection.send(Message.newMethodReturn(call, 'v', [new Variant('b', hasPanel)]));
        watcher.answers++;
      }
      return true;
    });
    // The name is requested last. A tray may call as soon as the name appears on the bus, and the
    // handler must be in place by then.
    await bus.connection.requestName('org.kde.StatusNotifierWatcher');
    return watcher;

    // Removes the `Variant` wrappers at every depth, so that replies can be compared with plain
    // literals. Variants are checked first because they are objects too, and buffers are returned
    // whole because `Object.entries` would split them into numbered bytes.
    function plain(value: unknown): unknown {
      if (value instanceof Variant) return plain(value.value);
      if (Array.isArray(value)) return value.map(plain);
      if (typeof value !== 'object' || value === null || Buffer.isBuffer(value)) return value;
      return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, plain(item)]));
    }
  }
});
