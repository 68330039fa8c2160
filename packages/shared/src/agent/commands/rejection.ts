/** The reason why a shell command may not run in Explore mode. */
export type BashRejectionReason =
  | { type: 'control_char'; char: string; explanation: string }
  | { type: 'dangerous_operator'; operator: string; explanation: string }
  | { type: 'dangerous_substitution'; pattern: string; explanation: string }
  | { type: 'parse_error'; error: string }
  | NoSafePattern;

/** No rule allows the command. */
export interface NoSafePattern {
  type: 'no_safe_pattern';
  /** The simple command without quotes, with one space between its words. */
  command: string;
  relevantPatterns: RelevantPattern[];
  mismatchAnalysis?: MismatchAnalysis;
  /**
   * Set if a rule allows the program but not these arguments. Contains sentences, without the last full stop, that
   * explain the reason and suggest an alternative.
   */
  objection?: string;
}

export interface RelevantPattern {
  source: string;
  comment?: string;
}

/** The rule that accepted most of the command, and the position where it stopped. */
export interface MismatchAnalysis {
  matchedPrefix: string;
  failedAtPosition: number;
  failedToken: string;
  bestMatchPattern: RelevantPattern;
  suggestion?: string;
}
