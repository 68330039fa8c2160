import type { MessageBox } from './types.ts';

// A message over a page's WebSocket begins with a text frame of JSON. Byte arrays and long texts among its values
// follow as binary frames, one for each.

export type FromPage =
  | { kind: 'call'; id: number; channel: string }
  | { kind: 'tell'; channel: string }
  /** The page's answer to a question of the shell, such as `message-box`. `id` is the question's id. */
  | { kind: 'answer'; id: number }
  | { kind: 'loaded'; hasFocus: boolean }
  | { kind: 'focus'; hasFocus: boolean }
  | { kind: 'dark'; isDark: boolean }
  | { kind: 'close' }
  | { kind: 'new-window'; url: string }
  | { kind: 'leaving'; url: string }
  /** The shell's folder picker asks for the content of a folder. If `isNew` is set, the shell creates the folder first. */
  | { kind: 'list-folder'; id: number; path: string; isNew: boolean };

export type ToPage =
  | { kind: 'event'; channel: string }
  | { kind: 'result'; id: number }
  | { kind: 'failure'; id: number; message: string }
  | { kind: 'message-box'; id: number; box: MessageBox }
  | { kind: 'pick-folder'; id: number; title: string; start: string }
  /** The page is about to end. It must first send everything that it has not saved yet, and then answer. */
  | { kind: 'save'; id: number };

/** In bytes. The main process closes a link that sends a larger frame, because such a frame does not fit into a string. */
export const largestFrame = 500_000_000;

export type Frame = string | Uint8Array<ArrayBuffer>;

interface Head<Message> {
  message: Message;
  values: unknown[];
  /** Indexes of the values that are `undefined`, which JSON cannot hold. */
  absent?: number[];
  /** Indexes of the values that follow as binary frames: byte arrays and long texts. */
  bytes?: number[];
  /** Indexes of the long texts. They are in `bytes` too. */
  texts?: number[];
}

/** In characters. Longer texts are sent as bytes, because a browser decodes these several times faster than JSON. */
const longText = 100_000;

const encoder = new TextEncoder();
const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

export function writeMessage<Message>(message: Message, values: unknown[]): Frame[] {
  const head: Head<Message> = { message, values };
  const bytes: Uint8Array<ArrayBuffer>[] = [];
  values.forEach((value, at) => {
    if (value === undefined) (head.absent ??= []).push(at);
    else if (value instanceof Uint8Array) {
      (head.bytes ??= []).push(at);
      bytes.push(new Uint8Array(value)); // copied, because the sender may change the array later
    } else if (typeof value === 'string' && value.length > longText && value.isWellFormed()) {
      (head.bytes ??= []).push(at);
      (head.texts ??= []).push(at);
      bytes.push(encoder.encode(value));
    }
  });
  if (head.bytes) head.values = values.map((value, at) => (head.bytes?.includes(at) ? null : value));
  return [JSON.stringify(head), ...bytes];
}

/** Joins the frames of one socket into messages. Does not check their format, so use it only for a trusted sender. */
export class MessageReader<Message> {
  #open: { head: Head<Message>; missing: number[] } | null = null;
  readonly #onMessage: (message: Message, values: unknown[]) => void;

  constructor(onMessage: (message: Message, values: unknown[]) => void) {
    this.#onMessage = onMessage;
  }

  read(frame: string | Uint8Array): void {
    if (typeof frame === 'string') {
      const head: Head<Message> = JSON.parse(frame);
      for (const at of head.absent ?? []) head.values[at] = undefined;
      this.#open = { head, missing: [...(head.bytes ?? [])] };
    } else {
      const at = this.#open?.missing.shift();
      if (this.#open && at !== undefined) {
        this.#open.head.values[at] = this.#open.head.texts?.includes(at) ? decoder.decode(frame) : frame;
      }
    }
    if (!this.#open || this.#open.missing.length > 0) return;
    const { message, values } = this.#open.head;
    this.#open = null;
    this.#onMessage(message, values);
  }
}
