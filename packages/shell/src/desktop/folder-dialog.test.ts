/*
 * Runs `chooseFolderWithSystem` against a private message bus, on which the test plays the
 * desktop's portal. The environment variable leads the code to this bus. For each test that needs
 * a portal, `startPortal` takes the portal's name, answers the version query and the dialog
 * request, and records what was asked. A second connection, `watcher`, stays open throughout and
 * serves to check that the code closes its own connection, whatever the outcome.
 */
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from 'vitest';
import type { FolderAnswer } from '../types.ts';
import { chooseFolderWithSystem } from './folder-dialog.ts';
import { connectToBus, hasBusDaemon, type PrivateBus, startPrivateBus } from './private-bus.ts';
import type { SessionBus } from './session-bus.ts';

/**
 * What the stand-in for the portal does when it is asked for a dialog: it returns a result code and the chosen folders,
 * or it ends.
 */
type Response = [code: number, uris: string[]] | 'ends';

describe.skipIf(!hasBusDaemon())('the folder dialog of a Linux desktop (needs dbus-daemon)', () => {
  let bus: PrivateBus;
  let watcher: SessionBus;
  let portal: SessionBus | null = null;

  beforeAll(async () => {
    bus = await startPrivateBus();
    vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', bus.address);
    watcher = await connectToBus();
  });

  afterEach(async () => {
    portal?.disconnect();
    portal = null;
    // The daemon may notice a closed connection a moment later, so this polls. Only `watcher` may
    // remain.
    await expect.poll(connections, { message: 'connections left open' }).toEqual([watcher.connection.name]);
  });

  afterAll(() => {
    watcher.disconnect();
    bus.stop();
  });

  // The name has encoded letters, a space, `#` and `%`, so that a path taken from the address
  // without decoding would fail.
  const chosen = 'file:///home/ann/%E4%BC%81%E7%94%BB%20%231%25';
  test.each<[string, Response, FolderAnswer]>([
    ['a chosen folder', [0, [chosen]], { kind: 'chosen', path: '/home/ann/企画 #1%' }],
    ['the cancel button', [1, []], { kind: 'cancelled' }],
    ['a closed dialog', [2, []], { kind: 'cancelled' }],
    ['a portal that ends with its dialog open', 'ends', { kind: 'unavailable' }],
  ])('%s', async (_, response, answer) => {
    const asked = await startPortal(4, response);
    expect(await chooseFolderWithSystem('フォルダーを選択')).toEqual(answer);
    expect(asked).toEqual([{ title: 'フォルダーを選択', directory: true }]);
  });

  test('an old portal, which would let people choose a file, is not used', async () => {
    // Version 2 is below the required 3, so the code must stop after the version query. The folder
    // in the response would appear as `chosen` if it went on.
    const asked = await startPortal(2, [0, [chosen]]);
    expect(await chooseFolderWithSystem('x')).toEqual({ kind: 'unavailable' });
    expect(asked).toEqual([]);
  });

  test('no portal', async () => {
    expect(await chooseFolderWithSystem('x')).toEqual({ kind: 'unavailable' });
  });

  async function connections(): Promise<string[]> {
    const daemon = 'org.freedesktop.DBus';
    const [names] = await watcher.call({ destination: daemon, path: '/', interface: daemon, member: 'ListNames' });
    // The list also has well-known names such as the daemon's own. Those starting with a colon are
    // unique, one for each connection.
    return [names]
      .flat()
      .map(String)
      .filter((name) => name.startsWith(':'));
  }

  /** Starts a stand-in for the desktop's portal, the service that shows dialogs. Returns the requests that it receives. */
  async function startPortal(version: number, response: Response): Promise<object[]> {
    const asked: object[] = [];
    portal = await connectToBus();
    const { connection, library } = portal;
    const { Message, Variant } = library;
    // `Get` is the version query from `knowsFolders`. Anything else is taken as `OpenFile`, whose
    // body is the parent window, the title and the options.
    connection.addMethodHandler((question) => {
      if (question.member === 'Get') {
        connection.send(Message.newMethodReturn(question, 'v', [new Variant('u', version)]));
        return true;
      }
      const [, title, options] = question.body;
      const { directory, handle_token: token } = Object(options);
      asked.push({ title, directory: directory.value });
      // `askPortal` recognises its answer by the token at the end of this path. The part before
      // the token does not matter to it.
      const request = `/org/freedesktop/portal/desktop/request/1_1/${token.value}`;
      connection.send(Message.newMethodReturn(question, 'o', [request]));
      // The request has been accepted by now, so the code learns of the end only from the daemon's
      // `NameOwnerChanged` signal.
      if (response === 'ends') {
        connection.disconnect();
      } else {
        const [code, uris] = response;
        const body = [code, { uris: new Variant('as', uris) }];
        // Follows the reply at once. Code that began to listen only after the reply could miss it
        // and wait forever.
        connection.send(Message.newSignal(request, 'org.freedesktop.portal.Request', 'Response', 'ua{sv}', body));
      }
      return true;
    });
    // Takes the name last, so that no request arrives before the handler is there.
    await connection.requestName('org.freedesktop.portal.Desktop');
    return asked;
  }
});

// Needs no daemon, because the address leads to no socket. `chooseWithPortal` connects outside its
// `try`, so `connectSessionBus` must return null here and not throw.
test.runIf(process.platform === 'linux')('no session bus', async () => {
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', 'unix:path=/nowhere/bus');
  expect(await chooseFolderWithSystem('x')).toEqual({ kind: 'unavailable' });
});
