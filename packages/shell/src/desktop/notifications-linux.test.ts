/*
 * Runs `DesktopNotifications` against a fake notification service on a private bus and compares
 * the calls that the service receives. The test first shows a notification with no service
 * present, then starts one and goes through replacing, clicking, withdrawing and disposing. The
 * ids that the service hands out link these steps, so the order of the calls matters.
 */
import { afterAll, beforeAll, describe, expect, onTestFinished, test, vi } from 'vitest';
import { DesktopNotifications } from './notifications-linux.ts';
import { connectToBus, hasBusDaemon, type PrivateBus, startPrivateBus } from './private-bus.ts';

const name = 'org.freedesktop.Notifications';

describe.skipIf(!hasBusDaemon())('on a Linux desktop (needs dbus-daemon)', () => {
  let privateBus: PrivateBus;
  beforeAll(async () => {
    privateBus = await startPrivateBus();
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', privateBus.address);
  });
  afterAll(() => privateBus.stop());

  test('a session has one notification, which opens it and can be withdrawn', async () => {
    const notifications = new DesktopNotifications({ id: 'app', name: 'App', icon: '/icon.png' });
    const onClick = vi.fn();
    const first = { key: 'one', title: 'Cart', body: 'a < b & c', action: 'Open' };
    // Nobody owns the service's name yet, so connecting fails. The failure must not be remembered,
    // or the next `show` would return false too.
    expect(await notifications.show(first, onClick)).toBe(false);

    const { calls, signal } = await startService();
    expect(await notifications.show(first, onClick)).toBe(true);
    await notifications.show({ ...first, body: 'Done' }, onClick);
    await notifications.show({ ...first, key: 'two' }, () => {});
    const shown = (replaced: number, body: string) => ['Notify', 'App', replaced, '/icon.png', 'Cart', body];
    const escaped = 'a &lt; b &amp; c';
    // Compares the member and the first five arguments. The second call replaces id 7 because it
    // has the same key, while key `two` starts at 0 again. The body is escaped because the service
    // reports `body-markup`.
    expect(calls.map((call) => call.slice(0, 6))).toEqual([shown(0, escaped), shown(7, 'Done'), shown(0, escaped)]);

    signal('ActionInvoked', 'us', [7, 'default']);
    await expect.poll(() => onClick).toHaveBeenCalledOnce();
    await notifications.withdraw('one');
    await notifications.dispose();
    // Skips the three `Notify` calls. `withdraw` closes 7, which leaves only 8 for `dispose`.
    expect(calls.slice(3)).toEqual([
      ['CloseNotification', 7],
      ['CloseNotification', 8],
    ]);
  });

  /** Starts a stand-in for the desktop's notification service. It gives the notifications the ids 7, 8 and so on. */
  async function startService() {
    const bus = await connectToBus();
    onTestFinished(bus.disconnect);
    const { Message } = bus.library;
    const calls: unknown[][] = [];
    let lastId = 6;
    bus.connection.addMethodHandler((call) => {
      if (call.member === 'GetCapabilities') {
        bus.connection.send(Message.newMethodReturn(call, 'as', [['body', 'body-markup']]));
        return true;
      }
      // `GetCapabilities` has returned above, so `calls` holds only the calls that act on
      // notifications.
      calls.push([call.member, ...call.body]);
      const isNew = call.member === 'Notify';
      // A replaced id of 0 means a new notification, so the first one gets 7. Any other id is
      // handed back unchanged.
      const answer = isNew ? [call.body[1] || ++lastId] : [];
      bus.connection.send(Message.newMethodReturn(call, isNew ? 'u' : '', answer));
      return true;
    });
    // Claims the name after the handler is in place, so that no call reaches the service
    // unanswered.
    await bus.connection.requestName(name);
    const signal = (member: string, signature: string, body: unknown[]) =>
      bus.connection.send(Message.newSignal('/org/freedesktop/Notifications', name, member, signature, body));
    return { calls, signal };
  }
});
