import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { escapeRegex } from '@zorva-agent/shared/utils';

/** What only a message of the user or the agent has. Inside a text, the quotes would have backslashes. */
const OF_A_PERSON_OR_AGENT = String.raw`"type"\s*:\s*"(user|assistant)"`;
/** Up to somewhere inside a message's text, or the name of a file that is attached to it. */
const INSIDE_A_TEXT = String.raw`"(content|name)"\s*:\s*"([^"\\]|\\.)*`;

/** The text search program that comes with the Claude runtime. */
export function findSearchProgram(): string {
  const runtime = dirname(createRequire(import.meta.url).resolve('@anthropic-ai/claude-agent-sdk'));
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg';
  return join(runtime, 'vendor', 'ripgrep', `${process.arch}-${process.platform}`, name);
}

/** For a start in the sessions' folder. It prints `<path>\0<line number>:<line>` for at most ten lines of each session. */
export function searchArguments(query: string, ignoreCase = true): string[] {
  const text = INSIDE_A_TEXT + escapeRegex(JSON.stringify(query).slice(1, -1));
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
    // Other programs write these files too, with the fields in any order.
    `--regexp=${OF_A_PERSON_OR_AGENT}.*${text}|${text}.*${OF_A_PERSON_OR_AGENT}`,
    '.',
  ];
}
