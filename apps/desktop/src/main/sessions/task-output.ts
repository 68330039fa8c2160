import { open } from 'node:fs/promises';
import type { ManagedSession } from './managed-session.ts';

const MOST_BYTES = 256 * 1024;

/** What work in the background has put out so far. Null when there is nothing, or no such work. */
export async function getTaskOutput(sessions: ManagedSession[], taskId: string): Promise<string | null> {
  const session = sessions.find(({ backgroundCalls }) => backgroundCalls.has(taskId));
  const toolUseId = session?.backgroundCalls.get(taskId);
  const call = toolUseId && session?.messages.find((message) => message.toolUseId === toolUseId);
  if (!session || !call) return null;
  if (call.toolName === 'Bash') {
    // The runtime answers the call with the place where it keeps the output.
    const file = /written to: (\/.+?\.output)\b/.exec(call.toolResult ?? '')?.[1];
    return file?.endsWith(`/${taskId}.output`) ? readEnd(file).catch(() => null) : null;
  }
  const steps = session.messages.filter(({ parentToolUseId }) => parentToolUseId === toolUseId);
  return steps.map(({ toolResult, content }) => toolResult ?? content).join('\n\n') || null;
}

/** A server may have been writing for days. */
async function readEnd(file: string): Promise<string | null> {
  const handle = await open(file);
  try {
    const position = Math.max(0, (await handle.stat()).size - MOST_BYTES);
    const { buffer, bytesRead } = await handle.read({ buffer: Buffer.alloc(MOST_BYTES), position });
    const text = buffer.toString('utf8', 0, bytesRead);
    return (position > 0 ? `…\n${text.slice(text.indexOf('\n') + 1)}` : text) || null;
  } finally {
    await handle.close();
  }
}
