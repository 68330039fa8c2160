import { open } from 'node:fs/promises';
import type { ManagedSession } from './managed-session.ts';

const MOST_BYTES = 256 * 1024;

/** What work in the background has put out so far. Null when there is nothing, or no such work. */
export async function getTaskOutput(sessions: ManagedSession[], taskId: string): Promise<string | null> {
  const session = sessions.find(({ backgroundCalls }) => backgroundCalls.has(taskId));
  const toolUseId = session?.backgroundCalls.get(taskId);
  const call = toolUseId && session?.messages.find((message) => message.toolUseId === toolUseId);
  if (!call) return null;
  // The runtime answers the call with the place where it keeps the output, under a name of its own making.
  const file = /(?:written to|output_file): (\/.+?\.output)\b/.exec(call.toolResult ?? '')?.[1];
  if (!file?.endsWith(`/${taskId}.output`)) return null;
  const output = await readEnd(file).catch(() => '');
  return (call.toolName === 'Bash' ? output : output.split('\n').flatMap(readStep).join('\n\n')) || null;
}

/** A sub-agent's output is its transcript, a message a line. Of these: what it has said, called and got. */
function readStep(line: string): string[] {
  try {
    const { content } = JSON.parse(line).message;
    return Array.isArray(content) ? content.flatMap(wordsOf) : [];
  } catch {
    return []; // It is cut off, or no message.
  }
}

function wordsOf({ type, text, name, input, content }: Record<string, unknown>): string[] {
  if (type === 'tool_use') return [`> ${name} ${JSON.stringify(input)}`];
  if (Array.isArray(content)) return content.flatMap(wordsOf);
  const words = text ?? content;
  return typeof words === 'string' ? [words] : [];
}

/** A server may have been writing for days. */
async function readEnd(file: string): Promise<string> {
  const handle = await open(file);
  try {
    const position = Math.max(0, (await handle.stat()).size - MOST_BYTES);
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(MOST_BYTES), position });
    const text = buffer.toString('utf8', 0, bytesRead);
    return position > 0 ? `…\n${text.slice(text.indexOf('\n') + 1)}` : text;
  } finally {
    await handle.close();
  }
}
