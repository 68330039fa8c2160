import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import type { Message } from '@zorva-agent/core';
import type { ManagedSession } from '../session/managed-session.ts';

const MOST_BYTES = 256 * 1024;

/** What work in the background has put out, so far or in all. Null when there is nothing, or no such work. */
export function getTaskOutput(sessions: ManagedSession[], taskId: string): string | null {
  const call = sessions
    .flatMap(({ messages }) => messages)
    .findLast((message) => (message.shellId ?? message.taskId) === taskId);
  if (call?.toolStatus !== 'backgrounded' || !call.outputFile) return call?.toolResult ?? null;
  const output = readEnd(call.outputFile);
  return (call.shellId ? output : output.split('\n').flatMap(readStep).join('\n\n')) || null;
}

/** The result of a call whose work in the background has ended: a command's output, or a sub-agent's last words. */
export function getFinalOutput(call?: Message): string {
  if (!call?.outputFile) return call?.toolResult ?? '';
  const output = readEnd(call.outputFile);
  return call.shellId ? output : readAnswer(output.trimEnd().split('\n').at(-1) ?? '');
}

/** One line of a sub-agent's transcript holds one message. Returns what the sub-agent said, called and got in it. */
function readStep(line: string): string[] {
  const { content } = readMessage(line);
  return Array.isArray(content) ? content.flatMap(wordsOf) : [];
}

/** Returns nothing when the line is no answer. */
function readAnswer(line: string): string {
  const { role, content } = readMessage(line);
  if (role !== 'assistant' || !Array.isArray(content)) return '';
  return content.flatMap(({ type, text }) => (type === 'text' ? [text] : [])).join('\n');
}

function readMessage(line: string): { role?: unknown; content?: unknown } {
  try {
    return JSON.parse(line).message ?? {};
  } catch {
    return {}; // The line is cut off.
  }
}

function wordsOf({ type, text, name, input, content }: Record<string, unknown>): string[] {
  if (type === 'tool_use') return [`> ${name} ${JSON.stringify(input)}`];
  if (Array.isArray(content)) return content.flatMap(wordsOf);
  const words = text ?? content;
  return typeof words === 'string' ? [words] : [];
}

/** Reads only the end, because a server may have been writing for days. Returns nothing when the file is gone. */
function readEnd(path: string): string {
  let file: number | undefined;
  try {
    file = openSync(path, 'r');
    const position = Math.max(0, fstatSync(file).size - MOST_BYTES);
    const buffer = Buffer.alloc(MOST_BYTES);
    const text = buffer.toString('utf8', 0, readSync(file, buffer, { position }));
    return position > 0 ? `…\n${text.slice(text.indexOf('\n') + 1)}` : text;
  } catch {
    return '';
  } finally {
    if (file !== undefined) closeSync(file);
  }
}
