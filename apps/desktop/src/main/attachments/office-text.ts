import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { text } from 'node:stream/consumers';
import { childEnvironment, getToolProgram } from '@zorva-agent/shared/mcp';

/** Reading takes about a second for each thousand pages. */
const TIME_LIMIT_MS = 60_000;
const MEMORY_LIMIT_MB = 2048;

/**
 * Returns the text of an Office document as Markdown. A small file can contain gigabytes of text, so another process
 * reads it. Otherwise all windows would wait, or the application would run out of memory.
 */
export async function readOfficeText(bytes: Buffer, name: string): Promise<string> {
  const { command, args } = getToolProgram('office-reader');
  const reader = spawn(command, [`--max-old-space-size=${MEMORY_LIMIT_MB}`, ...args], {
    env: childEnvironment(),
    timeout: TIME_LIMIT_MS,
    killSignal: 'SIGKILL',
    windowsHide: true,
  });
  reader.stdin.on('error', () => {}).end(bytes); // the reader may end before it has read everything
  const [markdown, problem, [status]] = await Promise.all([
    text(reader.stdout),
    text(reader.stderr),
    once(reader, 'close'),
  ]);
  if (status === 0) return markdown;
  if (status === 1) throw new Error(`Failed to convert "${name}" to readable format: ${problem}`);
  throw new Error('文書が大きすぎるため、読み取れません。必要な部分だけを別のファイルに保存して、添付してください。');
}
