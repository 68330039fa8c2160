import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { escapeRegex } from '@zorva-agent/shared/utils';

/**
 * Matches a line of a session file that contains a message of the user or the agent. It cannot match the same
 * characters inside a message's text, because JSON writes quotes there as `\"`.
 */
const OF_A_PERSON_OR_AGENT = String.raw`"type"\s*:\s*"(user|assistant)"`;
/**
 * Matches `"content":"` or `"name":"` and the text after it. The searched words are appended to this pattern, so they
 * are found only in the text of a message or in the name of an attachment.
 */
const INSIDE_A_TEXT = String.raw`"(content|name)"\s*:\s*"([^"\\]|\\.)*`;

/** The text search program that comes with the Claude runtime. */
export function findSearchProgram(): string {
  const runtime = dirname(createRequire(import.meta.url).resolve('@anthropic-ai/claude-agent-sdk'));
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg';
  return join(runtime, 'vendor', 'ripgrep', `${process.arch}-${process.platform}`, name);
}

/**
 * Returns the arguments for the search program. Run it in the folder of the sessions. It prints each match as
 * `<path>\0<line number>:<line>`, and at most ten matches for each session.
 */
export function searchArguments(query: string, ignoreCase = true): string[] {
  const text = INSIDE_A_TEXT + escapeRegex(JSON.stringify(query).slice(1, -1));
  return [
    // Ignores the user's settings for this program. Also ignores .gitignore files, because the folder may be inside a
    // repository.
    '--no-config',
    '--no-ignore',
    '--null',
    '--line-number',
    '--max-count=10',
    '--max-depth=2',
    '--glob=session.jsonl',
    ignoreCase ? '--ignore-case' : '--case-sensitive',
    // The type of a message can come before or after its text, because other programs write session files too, and use
    // another order.
    `--regexp=${OF_A_PERSON_OR_AGENT}.*${text}|${text}.*${OF_A_PERSON_OR_AGENT}`,
    '.',
  ];
}
