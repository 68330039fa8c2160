import type { MergedPermissionsConfig } from '../../permissions/index.ts';
import type { BashRejectionReason, NoSafePattern } from './rejection.ts';

/** Builds the message that tells the model why its command was refused. */
export function formatBashRejectionMessage(reason: BashRejectionReason, config: MergedPermissionsConfig): string {
  const switchMode = `Switch to Ask or Allow All mode (${config.shortcutHint}) to run it.`;
  switch (reason.type) {
    case 'control_char':
      return `Bash command blocked: contains "${reason.char}" character. ${reason.explanation}. ${switchMode}`;
    case 'dangerous_operator':
      return `Bash command blocked: contains "${reason.operator}" operator. This ${reason.explanation}. Run commands separately or switch to Ask mode.`;
    case 'dangerous_substitution':
      return `Bash command blocked: contains ${reason.pattern} syntax. ${reason.explanation}. ${switchMode}`;
    case 'parse_error':
      return `Bash command blocked: could not parse command safely (${reason.error}). ${switchMode}`;
    case 'no_safe_pattern':
      if (reason.objection) {
        return `Bash command \`${reason.command}\` may do more than read. ${reason.objection}. ${switchMode}`;
      }
      return [
        `Bash command \`${reason.command}\` is not in the read-only allowlist.`,
        ...describeClosestRules(reason),
        formatPermissionGuidance(config),
        '',
        switchMode,
      ].join('\n');
  }
}

function describeClosestRules({ mismatchAnalysis: mismatch, relevantPatterns }: NoSafePattern): string[] {
  if (mismatch) {
    const { matchedPrefix, failedAtPosition, failedToken, suggestion, bestMatchPattern } = mismatch;
    return [
      '',
      ...(matchedPrefix ? [`Matched: \`${matchedPrefix}\` (${failedAtPosition} chars)`] : []),
      ...(failedToken ? [`Failed at: \`${failedToken}\` (position ${failedAtPosition})`] : []),
      ...(suggestion ? ['', suggestion] : []),
      ...(bestMatchPattern.comment ? ['', `Pattern: ${bestMatchPattern.comment}`] : []),
    ];
  }
  if (relevantPatterns.length === 0) return [];
  return [
    '',
    'Relevant pattern(s) that might match:',
    ...relevantPatterns.flatMap(({ source, comment }) => [
      `  Pattern: \`${source.length > 80 ? `${source.slice(0, 77)}...` : source}\``,
      ...(comment ? [`  → ${comment}`] : []),
    ]),
    '',
    'The command must match the pattern exactly from the start.',
  ];
}

/** Lists the files that contain the permission rules, so that the user can add a rule. */
function formatPermissionGuidance({ permissionPaths: paths }: MergedPermissionsConfig): string {
  if (!paths) return '';
  return [
    '',
    'To see what commands are allowed in Explore mode, read:',
    `  • ${paths.workspacePath}`,
    `  • ${paths.appDefaultPath}`,
    '',
    'To understand the permission system and how to customize:',
    `  • ${paths.docsPath}`,
  ].join('\n');
}
