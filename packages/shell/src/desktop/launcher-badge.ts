import { connectSessionBus, type SessionBus } from './session-bus.ts';

let connected: Promise<SessionBus | null> | undefined;

/**
 * Shows a number on the application's icon in Linux docks and task bars that support this. 0 removes the number. The
 * docks find the icon through the .desktop file that `claimUrlScheme` writes.
 */
export async function setLauncherBadge(id: string, count: number): Promise<void> {
  if (process.platform !== 'linux') return;
  // The connection to the bus stays open, because docks remove the number when the connection closes.
  const bus = await (connected ??= connectSessionBus());
  if (!bus) return;
  const { Message, Variant } = bus.library;
  const state = { count: new Variant('x', BigInt(count)), 'count-visible': new Variant('b', count > 0) };
  const body = [`application://${id}.desktop`, state];
  const launcherEntry = 'com.canonical.Unity.LauncherEntry';
  bus.connection.send(Message.newSignal('/com/canonical/unity/launcherentry', launcherEntry, 'Update', 'sa{sv}', body));
}
