import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Message } from '@zorva-agent/core';
import { pathStartsWith } from '@zorva-agent/core/utils';
import { followLinks } from '@zorva-agent/shared/utils';
import type { ManagedSession } from '../session/managed-session.ts';
import { isFromFile } from '../session/messages.ts';

const MOST_BYTES = 256 * 1024;

/** Returns the output of a command or sub-agent in the background, running or ended. Null if there is none. */
export function getTaskOutput(sessions: ManagedSession[], taskId: string): string | null {
  const call = sessions
    .flatMap(({ messages }) => messages)
    .findLast((message) => (message.shellId ?? message.taskId) === taskId);
  if (call?.toolStatus !== 'backgrounded' || !call.outputFile) return call?.toolResult ?? null;
  const output = readOutput(call, call.outputFile);
  return (call.shellId ? output : output.split('\n').flatMap(readStep).join('\n\n')) || null;
}

/**
 * Returns the result of a call whose work in the background has ended: the command's output, or the sub-agent's answer.
 */
export function getFinalOutput(call?: Message): string {
  if (!call?.outputFile) return call?.toolResult ?? '';
  const output = readOutput(call, call.outputFile);
  return call.shellId ? output : readAnswer(output.trimEnd().split('\n').at(-1) ?? '');
}

/** Reads one line of a sub-agent's transcript, which is one message. Returns its texts, tool calls and results. */
function readStep(line: string): string[] {
  const { content } = readMessage(line);
  return Array.isArray(content) ? content.flatMap(wordsOf) : [];
}

/** Returns an empty text when the line is not an answer. */
function readAnswer(line: string): string {
  const { role, content } = readMessage(line);
  if (role !== 'assistant' || !Array.isArray(content)) return '';
  return content.flatMap(({ type, text }) => (type === 'text' ? [text] : [])).join('\n');
}

function readMessage(line: string): { role?: unknown; content?: unknown } {
  try {
    return JSON.parse(line).message ?? {};
  } catch {
    return {}; // The line is incomplete.
  }
}

function wordsOf({ type, text, name, input, content }: Record<string, unknown>): string[] {
  if (type === 'tool_use') return [`> ${name} ${JSON.stringify(input)}`];
  if (Array.isArray(content)) return content.flatMap(wordsOf);
  const words = text ?? content;
  return typeof words === 'string' ? [words] : [];
}

/**
 * Returns an empty text if the call was read from the session's file and names a file outside the temporary folder. The
 * runtimes write all output into that folder. A stranger may have written the session, and would get any file of the
 * user into the conversation.
 */
function readOutput(call: Message, outputFile: string): string {
  const isInside = (folder: string) => pathStartsWith(followLinks(outputFile) ?? '', followLinks(folder) ?? folder);
  return isFromFile(call) && ![tmpdir(), '/tmp'].some(isInside) ? '' : readEnd(outputFile);
}

/**
 * Reads only the end of the file, because a server may write to it for days. Returns an empty text if the file is
 * missing.
 */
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
