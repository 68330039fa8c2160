/** Why a shell command may not run in Explore mode. */
export type BashRejectionReason =
  | { type: 'control_char'; char: string; explanation: string }
  | { type: 'dangerous_operator'; operator: string; explanation: string }
  | { type: 'dangerous_substitution'; pattern: string; explanation: string }
  | { type: 'parse_error'; error: string }
  | NoSafePattern;

/** No rule lets the command through. */
export interface NoSafePattern {
  type: 'no_safe_pattern';
  /** The simple command, without quotes, one blank between its words. */
  command: string;
  relevantPatterns: RelevantPattern[];
  mismatchAnalysis?: MismatchAnalysis;
  /**
   * A rule is meant for the program, but not with these arguments. Sentences without the last full stop that say why, and
   * what to do instead.
   */
  objection?: string;
}

export interface RelevantPattern {
  source: string;
  comment?: string;
}

/** The rule that came closest to accepting a command, and how far it did. */
export interface MismatchAnalysis {
  matchedPrefix: string;
  failedAtPosition: number;
  failedToken: string;
  bestMatchPattern: RelevantPattern;
  suggestion?: string;
}
