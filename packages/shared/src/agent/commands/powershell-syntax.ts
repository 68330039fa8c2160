import { spawnSync, type SpawnSyncReturns } from 'node:child_process';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { reasonOf } from '@zorva-agent/core/utils';
import * as z from 'zod';
import { getBundledAssetsDir } from '../../directories/index.ts';
import { createLogger, safeJsonParse } from '../../utils/index.ts';

const log = createLogger('agent');

// The script powershell-parser.ps1 prints this data as JSON. The fields are described there.

const elementSchema = z.object({ type: z.string(), text: z.string(), detail: z.string() });
const nodeSchema = elementSchema.extend({ elements: z.array(elementSchema).default([]) });
const answerSchema = z.object({ code: z.string(), errors: z.array(z.string()), nodes: z.array(nodeSchema) });

export type PowerShellElement = z.infer<typeof elementSchema>;
export type PowerShellNode = z.infer<typeof nodeSchema>;

/**
 * Returns all syntax nodes of some PowerShell code, parents before children, or null if the machine has no PowerShell.
 * Throws if the code is invalid. Blocks this process until PowerShell has started and answered.
 */
export function parsePowerShell(code: string): PowerShellNode[] | null {
  // Tests use the script in the source folder, because its copy in the assets exists only after a build.
  const script =
    getBundledAssetsDir('powershell-parser.ps1') ?? fileURLToPath(new URL('../powershell-parser.ps1', import.meta.url));
  const run = runPowerShell(['-ExecutionPolicy', 'Bypass', '-File', script], code);
  if (!run) return null;
  if (run.error) throw new Error(`Failed to spawn PowerShell: ${run.error.message}`);
  if (run.status !== 0) throw new Error(run.stderr.trim() || `PowerShell exited with code ${run.status}`);

  const answer = readAnswer(run.stdout);
  if (answer.errors.length > 0) throw new Error(answer.errors.join('; '));
  if (answer.code !== code) throw new Error('PowerShell has read another text than the command');
  return answer.nodes;
}

function readAnswer(text: string): z.infer<typeof answerSchema> {
  try {
    return answerSchema.parse(safeJsonParse(text));
  } catch (error) {
    throw new Error(`Failed to parse PowerShell output: ${reasonOf(error)}`);
  }
}

/** PowerShell programs that this machine may have. A program that cannot be started is removed from the list. */
const programs = ['pwsh', 'powershell'];
if (process.platform === 'win32') {
  programs.push(join(process.env.SystemRoot ?? 'C:\\Windows', 'System32/WindowsPowerShell/v1.0/powershell.exe'));
}

function runPowerShell(args: string[], input: string): SpawnSyncReturns<string> | null {
  while (programs[0] !== undefined) {
    const run = spawnSync(programs[0], ['-NoProfile', '-NonInteractive', ...args], {
      input,
      encoding: 'utf8',
      timeout: 10_000,
      maxBuffer: 10 * 1024 * 1024,
      windowsHide: true,
    });
    if (run.pid !== 0) return run;
    log.debug('PowerShell is not available:', programs.shift());
  }
  return null;
}
