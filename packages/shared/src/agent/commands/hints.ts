import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import { countAccepted } from './partial-match.ts';
import type { MismatchAnalysis, NoSafePattern, RelevantPattern } from './rejection.ts';

type Patterns = MergedPermissionsConfig['readOnlyBashPatterns'];

/** Describes a command that no rule allows, with hints that help to find an allowed one. */
export function noSafePattern(command: string, patterns: Patterns): NoSafePattern {
  return {
    type: 'no_safe_pattern',
    command,
    relevantPatterns: findRelevantPatterns(command, patterns),
    mismatchAnalysis: analyzePatternMismatch(command, patterns),
  };
}

/** Returns the first three rules that contain the program's name. */
function findRelevantPatterns(command: string, patterns: Patterns): RelevantPattern[] {
  const program = firstWord(command).toLowerCase();
  if (program === '') return [];
  return patterns
    .filter(({ source }) => source.toLowerCase().includes(program))
    .slice(0, 3)
    .map(({ source, comment }) => ({ source, comment }));
}

/** Finds the rule that matches the longest beginning of the command, and the position where the match ends. */
function analyzePatternMismatch(untrimmed: string, patterns: Patterns): MismatchAnalysis | undefined {
  const command = untrimmed.trim();
  // No rule needs more than 500 characters, and comparing a very long command would take seconds.
  const beginning = command.slice(0, 500);
  let best: { accepted: number; pattern: RelevantPattern } | undefined;
  for (const { source, comment } of patterns) {
    const pattern = source.replace(/^\^/, '').replace(/\$$/, '').replaceAll('\\b', '');
    const accepted = countAccepted(pattern, beginning) ?? 0;
    if (accepted > (best?.accepted ?? 0)) best = { accepted, pattern: { source, comment } };
  }
  // A rule that matches only the first letters of the program's name is meant for another program, so it gives no hint.
  if (!best || best.accepted < firstWord(command).length) return undefined;

  const matchedPrefix = command.slice(0, best.accepted);
  const failedToken = firstWord(command.slice(best.accepted));
  return {
    matchedPrefix,
    failedAtPosition: best.accepted,
    failedToken,
    bestMatchPattern: best.pattern,
    suggestion: generateMismatchSuggestion(command, failedToken, best.pattern.comment),
  };
}

const WITH_SUBCOMMANDS = ['git', 'gh', 'docker', 'kubectl', 'npm', 'yarn', 'cargo'];
const COMMON_SUBCOMMANDS = ['status', 'log', 'diff', 'show', 'branch', 'list', 'view', 'get', 'describe'];

function generateMismatchSuggestion(command: string, failedToken: string, comment?: string): string | undefined {
  const [first = '', ...others] = command.split(/\s+/);
  const program = first.toLowerCase();
  if (failedToken.startsWith('-')) {
    if (!WITH_SUBCOMMANDS.includes(program)) return undefined;
    const subcommand = others.find((word) => !word.startsWith('-') && !word.includes('/'));
    return subcommand
      ? `The pattern expects \`${program} <subcommand>\` directly, but found flag \`${failedToken}\` first. Try running from within the target directory, or use: \`${program} ${subcommand} ...\``
      : `The pattern expects a subcommand after \`${program}\`, but found flag \`${failedToken}\`. Run from the target directory or switch to Ask/Execute mode.`;
  }
  const typed = failedToken.toLowerCase();
  const meant = COMMON_SUBCOMMANDS.find(
    (name) =>
      comment?.toLowerCase().includes(name) &&
      Math.abs(name.length - typed.length) <= 2 &&
      name !== typed &&
      name.slice(0, 2) === typed.slice(0, 2),
  );
  return meant && `Did you mean \`${program} ${meant}\` instead of \`${program} ${failedToken}\`?`;
}

function firstWord(text: string): string {
  return /\S+/.exec(text)?.[0] ?? '';
}
