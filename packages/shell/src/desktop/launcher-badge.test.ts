/*
 * Checks the badge signal over a private bus, where a second connection plays the dock. The bus
 * address must be stubbed before the first `setLauncherBadge` call, because that function connects
 * once and reuses the connection. The dock must also subscribe first, since a bus does not repeat
 * past signals.
 */
import { expect, test, vi } from 'vitest';
import { setLauncherBadge } from './launcher-badge.ts';
import { connectToBus, hasBusDaemon, startPrivateBus } from './private-bus.ts';

test.skipIf(!hasBusDaemon())('docks on Linux hear the number (needs dbus-daemon)', async () => {
  const privateBus = await startPrivateBus();
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', privateBus.address);
  const dock = await connectToBus();
  const heard: unknown[] = [];
  dock.connection.on('message', ({ member, body }) => {
    if (member === 'Update') heard.push(body);
  });
  await dock.hear(`type='signal',interface='com.canonical.Unity.LauncherEntry'`);
  await setLauncherBadge('app', 3);
  await setLauncherBadge('app', 0);
  const { Variant } = dock.library;
  const update = (count: bigint, isVisible: boolean) => [
    'application://app.desktop',
    { count: new Variant('x', count), 'count-visible': new Variant('b', isVisible) },
  ];
  // Signals arrive after the calls have returned, hence the polling. A count of 0 is still sent,
  // with `count-visible` false.
  await expect.poll(() => heard).toEqual([update(3n, true), update(0n, false)]);
  dock.disconnect();
  privateBus.stop();
});
