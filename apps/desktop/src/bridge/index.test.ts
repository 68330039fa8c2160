import { fileURLToPath } from 'node:url';
import type { SessionFamily } from '@zorva-agent/core';
import { build } from 'esbuild';
import { beforeAll, beforeEach, expect, expectTypeOf, test } from 'vitest';
import type { AppBridge, EVENT_MEMBERS, REQUEST_MEMBERS } from '../shared/app-bridge.ts';
import type { IpcChannel } from '../shared/channels.ts';
import type { Link } from './create-app-bridge.ts';

/** Replaces the main process. It records each call, and always gives the same answer. */
class LinkDouble implements Link {
  answer: unknown;
  readonly received: unknown[][] = [];
  readonly versions = { runtime: '1', engine: '2', shell: '3' };
  /**
   * Keyed by listener, so registering the same function twice would keep one entry. The bridge
   * wraps the listener anew for each subscription, which keeps them apart.
   */
  readonly #listeners = new Map<(...values: unknown[]) => void, string>();

  /**
   * The channel is the first element of each record, before the arguments.
   */
  async call(...call: unknown[]) {
    this.received.push(call);
    return this.answer;
  }

  tell(...call: unknown[]) {
    this.received.push(call);
  }

  hear(channel: string, listener: (...values: unknown[]) => void) {
    this.#listeners.set(listener, channel);
    return () => void this.#listeners.delete(listener);
  }

  beforeEnd() {
    return () => {};
  }

  send(channel: string, ...values: unknown[]) {
    for (const [listener, heard] of this.#listeners) if (heard === channel) listener(...values);
  }
}

let script: string;
let link: LinkDouble;
let window: Window;
let appBridge: AppBridge;

beforeAll(async () => {
  const entry = fileURLToPath(new URL('index.ts', import.meta.url));
  const bundle = await build({ entryPoints: [entry], bundle: true, format: 'iife', write: false });
  script = bundle.outputFiles.map(({ text }) => text).join();
});

beforeEach(() => {
  link = new LinkDouble();
  window = {} as Window;
  // The parameter names must match the free names `window` and `link` in the script, which then
  // resolve to these objects instead of globals.
  new Function('window', 'link', script)(window, link);
  ({ appBridge } = window);
});

test('a page can neither replace nor change its bridge', () => {
  // `Reflect.set` reports a refused write as false, where a plain assignment would throw in a
  // module.
  expect(Reflect.set(window, 'appBridge', {})).toBe(false);
  expect(Reflect.deleteProperty(window, 'appBridge')).toBe(false);
  expect(Reflect.set(appBridge, 'logout', () => {})).toBe(false);
});

test('a member sends exactly its own arguments', async () => {
  await appBridge.createSession('workspace');
  await appBridge.setWorkspaceDefaultLlmConnection('workspace', null);
  // The wider type lets the test pass an event, as a click handler would receive it.
  const onClick: (event: object) => unknown = appBridge.menuCut;
  await onClick({ target: 'a button' });

  // Array length counts in this comparison: the missing second argument must arrive as undefined,
  // and the click event must be gone.
  expect(link.received).toEqual([
    ['sessions:create', 'workspace', undefined],
    ['LLM_Connection:setWorkspaceDefault', 'workspace', null],
    ['menu:cut'],
  ]);
});

test('two members each return one half of the same answer', async () => {
  link.answer = { authState: 'state', setupNeeds: 'needs' };
  expect(await Promise.all([appBridge.getAuthState(), appBridge.getSetupNeeds()])).toEqual(['state', 'needs']);
});

test('a listener that subscribes twice is called twice, and each subscription ends by itself', () => {
  const heard: unknown[][] = [];
  const listener = (...values: unknown[]) => heard.push(values);
  const end = appBridge.onLabelsChanged(listener);
  appBridge.onLabelsChanged(listener);
  link.send('labels:changed', 'workspace', 'nothing that a page should see');
  expect(heard).toEqual([['workspace'], ['workspace']]);

  end();
  // The second call finds no entry to delete, so the other subscription survives: two calls
  // before, one more now, three in all.
  end();
  link.send('labels:changed', 'workspace');
  expect(heard).toHaveLength(3);
});

test('an event without a payload calls its listener without arguments', () => {
  const heard: unknown[][] = [];
  appBridge.onDefaultPermissionsChanged((...values: unknown[]) => heard.push(values));
  link.send('permissions:defaultsChanged', null);
  expect(heard).toEqual([[]]);
});

test('every channel has a member of the bridge, except for these', () => {
  type Tables = typeof REQUEST_MEMBERS & typeof EVENT_MEMBERS;
  // Removing the channels of both tables from all channels must leave exactly this union, so a new
  // channel without a member fails the type check.
  expectTypeOf<Exclude<IpcChannel, Tables[keyof Tables][0]>>().toEqualTypeOf<
    | 'debug:log'
    | 'system:versions'
    | 'onboarding:getAuthState'
    | 'onboarding:validateMcp'
    | 'LLM_Connection:refreshModels'
  >();
});

test('a wrong call does not compile', () => {
  expectTypeOf(
    appBridge.sessionCommand('id', { type: 'getSessionFamily' }),
  ).resolves.toEqualTypeOf<SessionFamily | null>();
  expectTypeOf(appBridge.sessionCommand('id', { type: 'flag' })).resolves.toEqualTypeOf<void>();
  expectTypeOf(appBridge.getSpellCheck()).resolves.toEqualTypeOf<boolean>();

  // @ts-expect-error a session id is a text
  void appBridge.deleteSession(5);
  // @ts-expect-error the new name is missing
  void appBridge.sessionCommand('id', { type: 'rename' });
  // @ts-expect-error a model is no switch
  void appBridge.updateWorkspaceSetting('workspace', 'model', true);
  // @ts-expect-error a key has a name
  void appBridge.setSendMessageKey(true);
  // @ts-expect-error the event carries the id of a workspace
  appBridge.onLabelsChanged((count: number) => count);
  // @ts-expect-error there is no such member
  void appBridge.deleteWorkspace;
});
