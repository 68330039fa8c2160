/*
 * Runs the worker script that `writeHelperExtension` writes, in a `node:vm` context with a small
 * imitation of `chrome`. A `DevToolsSession` answers the shell's commands from that context, so
 * `HelperExtension` goes through its whole start. Both orders of worker start and shell connection
 * must lead to a working call.
 */
import { mkdtempSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { createContext, runInContext } from 'node:vm';
import { expect, test } from 'vitest';
import { DevToolsSession } from './devtools-pipe.ts';
import { HelperExtension, writeHelperExtension } from './helper-extension.ts';

test.each(['before the shell listens', 'some time after it was let go'])('a worker may begin %s', async (when) => {
  const folder = mkdtempSync(join(homedir(), 'helper-'));
  writeHelperExtension(folder, { name: 'Test', pageOrigin: 'http://test.localhost' });
  const event = { addListener() {} };
  const scope = createContext();
  // The script and the shell's expressions reach globals through `self`, so it must be the context
  // itself.
  scope.self = scope;
  function begin() {
    scope.chrome = {
      windows: { onBoundsChanged: event },
      notifications: { onClicked: event, onClosed: event },
      tabs: { getZoom: () => 2 },
    };
    runInContext(readFileSync(join(folder, 'worker.js'), 'utf8'), scope);
  }
  const worker: DevToolsSession = new DevToolsSession(({ id, method, params }) => {
    const { name, expression } = Object(params);
    if (method === 'Runtime.addBinding') {
      scope[name] = (payload: string) => worker.emit('Runtime.bindingCalled', { payload });
    }
    const value = method === 'Runtime.evaluate' ? runInContext(expression, scope) : undefined;
    // Answers in a microtask, so that no reply arrives while the command is still being sent.
    queueMicrotask(() => worker.settle({ id, result: { result: { value } } }));
  });
  // Here the script's own `ready` is lost, because `reportToShell` does not exist yet. Only the
  // shell's question about `hasBegun` brings it back.
  if (when.startsWith('before')) begin();
  else setTimeout(begin);

  const helper = new HelperExtension(Promise.resolve(worker), new Promise(() => {}));
  expect(await helper.call('tabs.getZoom', 1)).toBe(2);
});
