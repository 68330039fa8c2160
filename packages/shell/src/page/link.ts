import { Emitter } from '../emitter.ts';
import type { FolderListing, PageLink } from '../types.ts';
import { largestFrame, MessageReader, writeMessage, type Frame, type FromPage, type ToPage } from '../wire.ts';
import { showFolderPicker } from './folder-picker.ts';
import { showMessageBox } from './message-box.ts';

interface OpenLink extends Omit<PageLink, 'versions'> {
  /** Sends a message that the shell handles itself, and not the application. */
  report(message: FromPage): void;
}

/**
 * Opens the page's link to the main process. Messages that the page sends earlier wait until the link is open. The link
 * closes only when the page is about to end. Calls without an answer then stay pending, so that the page shows no
 * errors while the application quits.
 */
export function openLink(address: string, ticket: string): OpenLink {
  const socket = new WebSocket(address, ['shell', ticket]);
  socket.binaryType = 'arraybuffer';
  const sendFrame = socket.send.bind(socket); // stored now, because the page's scripts could replace `send` later
  const waiting: Frame[] = [];
  const calls = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const events = new Emitter<Record<string, unknown[]>>();
  const savers = new Set<{ save(): Promise<unknown> }>();
  let lastCall = 0;

  function send(message: FromPage, values: unknown[] = []): void {
    const frames = writeMessage(message, values);
    if (frames.some(isTooLarge)) throw new RangeError('This is too much to be sent at once');
    if (socket.readyState === WebSocket.CONNECTING) waiting.push(...frames);
    else if (socket.readyState === WebSocket.OPEN) for (const frame of frames) sendFrame(frame);
  }

  /** Sends a message and resolves with the answer. `describe` creates the message and puts the given id into it. */
  function request(describe: (id: number) => FromPage, args: unknown[] = []): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastCall;
      send(describe(id), args);
      calls.set(id, { resolve, reject });
    });
  }

  function listFolder(path: string, isNew: boolean): Promise<FolderListing> {
    return request((id) => ({ kind: 'list-folder', id, path, isNew })) as Promise<FolderListing>; // the shell returns this type
  }

  /**
   * Calls all functions that were registered with `beforeEnd`. Continues if one of them fails, because each function
   * reports its own errors.
   */
  const saveAll = () => Promise.allSettled([...savers].map(({ save }) => save()));
  addEventListener('pagehide', () => void saveAll()); // at a reload, the page ends before the shell could ask it to save

  async function receive(message: ToPage, values: unknown[]): Promise<void> {
    switch (message.kind) {
      case 'event':
        return events.emit(message.channel, ...values);
      case 'result':
        calls.get(message.id)?.resolve(values[0]);
        calls.delete(message.id);
        return;
      case 'failure':
        calls.get(message.id)?.reject(new Error(message.message));
        calls.delete(message.id);
        return;
      case 'message-box':
        await hasContent();
        return send({ kind: 'answer', id: message.id }, [await showMessageBox(message.box)]);
      case 'pick-folder':
        await hasContent();
        return send({ kind: 'answer', id: message.id }, [
          await showFolderPicker(message.title, message.start, listFolder),
        ]);
      case 'save':
        await saveAll();
        return send({ kind: 'answer', id: message.id });
    }
  }

  const reader = new MessageReader<ToPage>((message, values) => void receive(message, values));
  socket.onmessage = ({ data }) => reader.read(typeof data === 'string' ? data : new Uint8Array(data));
  socket.onopen = () => {
    for (const frame of waiting.splice(0)) sendFrame(frame);
  };

  return {
    async call(channel, ...args) {
      assertCopyable(args);
      return request((id) => ({ kind: 'call', id, channel }), args);
    },
    tell(channel, ...args) {
      assertCopyable(args);
      send({ kind: 'tell', channel }, args);
    },
    hear: (channel, listener) => events.on(channel, listener),
    beforeEnd(save) {
      const saver = { save };
      savers.add(saver);
      return () => void savers.delete(saver);
    },
    report: send,
  };
}

function isTooLarge(frame: Frame): boolean {
  // The length of a text is multiplied by 3, because a character may take up to three bytes in UTF-8.
  return (typeof frame === 'string' ? frame.length * 3 : frame.byteLength) > largestFrame;
}

/** Throws if a value is not plain data, because JSON would silently drop or change it. */
function assertCopyable(args: unknown[]): void {
  for (const value of args) if (!(value instanceof Uint8Array)) assertPlain(value);
}

function assertPlain(value: unknown): void {
  if (value === null || ['string', 'number', 'boolean', 'undefined'].includes(typeof value)) return;
  if (typeof value !== 'object' || !isPlain(value)) {
    throw new TypeError('Only plain data can be sent to the main process');
  }
  for (const item of Object.values(value)) assertPlain(item);
}

/**
 * True for arrays and for objects without a class. Does not compare the prototype with `Object.prototype`, because an
 * object from a frame inside the page has the `Object.prototype` of that frame.
 */
function isPlain(value: object): boolean {
  const prototype = Object.getPrototypeOf(value);
  return Array.isArray(value) || prototype === null || Object.getPrototypeOf(prototype) === null;
}

/** Resolves when the page has a document in which a dialog can be drawn. */
async function hasContent(): Promise<void> {
  if (document.readyState !== 'loading') return;
  await new Promise((resolve) => document.addEventListener('DOMContentLoaded', resolve, { once: true }));
}
