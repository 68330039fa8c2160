import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { escapeRegex } from '@zorva-agent/shared/utils';

/** A message of the user or the agent, up to somewhere inside its text or the name of a file that is attached to it. */
const INSIDE_A_MESSAGE = String.raw`^\{"id":"[^"]*","type":"(user|assistant)",("content"|.*"name"):"([^"\\]|\\.)*`;

/** The text search program that comes with the Claude runtime. */
export function findSearchProgram(): string {
  const runtime = dirname(createRequire(import.meta.url).resolve('@anthropic-ai/claude-agent-sdk'));
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg';
  return join(runtime, 'vendor', 'ripgrep', `${process.arch}-${process.platform}`, name);
}

/** For a start in the sessions' folder. It prints `<path>\0<line number>:<line>` for at most ten lines of each session. */
export function searchArguments(query: string, ignoreCase = true): string[] {
  const asStored = JSON.stringify(query).slice(1, -1);
  return [
    // The user's own settings, and what a repository around the folder ignores, have no say.
    '--no-config',
    '--no-ignore',
    '--null',
    '--line-number',
    '--max-count=10',
    '--max-depth=2',
    '--glob=session.jsonl',
    ignoreCase ? '--ignore-case' : '--case-sensitive',
    `--regexp=${INSIDE_A_MESSAGE}${escapeRegex(asStored)}`,
    '.',
  ];
}
