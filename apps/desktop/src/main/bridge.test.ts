import { expect, test, vi } from 'vitest';
import { IPC_CHANNELS } from '../shared/channels.ts';
import { Bridge, type BridgePage } from './bridge.ts';

const pageDouble = (isReachable: boolean) => ({ id: 1, isReachable, send: vi.fn<BridgePage['send']>() });

test('a channel has one handler', () => {
  const bridge = new Bridge({ answer: () => {} });
  bridge.handle(IPC_CHANNELS.GET_HOME_DIR, () => '/home/ann');
  expect(() => bridge.handle(IPC_CHANNELS.GET_HOME_DIR, () => '/home/ben')).toThrow('system:homeDir');
});

test('an event for a page that is gone is dropped', () => {
  const bridge = new Bridge({ answer: () => {} });
  const [open, gone] = [pageDouble(true), pageDouble(false)];
  for (const page of [open, gone]) bridge.send(page, IPC_CHANNELS.LABELS_CHANGED, 'workspace');
  expect(open.send).toHaveBeenCalledWith('labels:changed', 'workspace');
  expect(gone.send).not.toHaveBeenCalled();
});

test('a wrong handler or event does not compile', () => {
  const bridge = new Bridge({ answer: () => {} });
  const page = pageDouble(false);

  // @ts-expect-error the home folder is a text
  bridge.handle(IPC_CHANNELS.GET_HOME_DIR, () => 5);
  // @ts-expect-error a session id is a text
  bridge.handle(IPC_CHANNELS.DELETE_SESSION, (_page, id: number) => void id);
  // @ts-expect-error an event is sent, not answered
  bridge.handle(IPC_CHANNELS.LABELS_CHANGED, () => {});
  // @ts-expect-error the workspace id is missing
  bridge.send(page, IPC_CHANNELS.LABELS_CHANGED);
  // @ts-expect-error a request is answered, not sent
  bridge.send(page, IPC_CHANNELS.GET_HOME_DIR);
});
