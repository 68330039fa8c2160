import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { escapeRegex } from '@zorva-agent/shared/utils';

/**
 * Matches only messages of the user and the agent. It does not match these words inside a message's text, because
 * quotes are written there as `\"`.
 */
const OF_A_PERSON_OR_AGENT = String.raw`"type"\s*:\s*"(user|assistant)"`;
/**
 * Matches the start of a message's text or of an attached file's name, and any characters after it. The searched words
 * are appended, so that they are found only inside such a text or name.
 */
const INSIDE_A_TEXT = String.raw`"(content|name)"\s*:\s*"([^"\\]|\\.)*`;

/** The text search program that comes with the Claude runtime. */
export function findSearchProgram(): string {
  const runtime = dirname(createRequire(import.meta.url).resolve('@anthropic-ai/claude-agent-sdk'));
  const name = process.platform === 'win32' ? 'rg.exe' : 'rg';
  return join(runtime, 'vendor', 'ripgrep', `${process.arch}-${process.platform}`, name);
}

/**
 * The program's arguments. It has to run in the sessions' folder, and prints `<path>\0<line number>:<line>` for at most
 * ten lines of each session.
 */
export function searchArguments(query: string, ignoreCase = true): string[] {
  const text = INSIDE_A_TEXT + escapeRegex(JSON.stringify(query).slice(1, -1));
  return [
    // Ignores the user's own settings of the program, and the ignore files of a repository around the folder.
    '--no-config',
    '--no-ignore',
    '--null',
    '--line-number',
    '--max-count=10',
    '--max-depth=2',
    '--glob=session.jsonl',
    ignoreCase ? '--ignore-case' : '--case-sensitive',
    // The two fields can be in either order, because other programs write these files too.
    `--regexp=${OF_A_PERSON_OR_AGENT}.*${text}|${text}.*${OF_A_PERSON_OR_AGENT}`,
    '.',
  ];
}
