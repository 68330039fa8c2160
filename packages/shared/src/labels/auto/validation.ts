import type { AutoLabelRule } from '@zorva-agent/core';
import { reasonOf } from '@zorva-agent/core/utils';

interface AutoLabelRuleCheck {
  valid: boolean;
  errors: string[];
  warnings: string[];
}

/** Finds a repetition inside a repeated group. Such a pattern could take years to search certain texts. */
const nestedRepetition = /\([^)+*]*[+*][^)]*\)[+*{]/;

export function validateAutoLabelRule(pattern: string, flags?: string): AutoLabelRuleCheck {
  try {
    compileAutoLabelRule({ pattern, flags });
  } catch (error) {
    return { valid: false, errors: [`Invalid regex pattern: ${reasonOf(error)}`], warnings: [] };
  }
  const isSafe = !nestedRepetition.test(pattern);
  const hasCaptureGroup = pattern.replace(/\(\?[:<!=]/g, '').includes('(');
  return { valid: isSafe, errors: isSafe ? [] : [NESTED_REPETITION], warnings: hasCaptureGroup ? [] : [NO_GROUP] };
}

/**
 * Compiles a rule's pattern so that it finds all matches, whatever the rule's flags. Throws if the pattern or the flags
 * are invalid.
 */
export function compileAutoLabelRule({ pattern, flags }: AutoLabelRule): RegExp {
  if (!flags) return new RegExp(pattern, 'gi');
  return new RegExp(pattern, flags.includes('g') ? flags : `${flags}g`);
}

const NESTED_REPETITION =
  'Pattern contains nested quantifiers which can cause catastrophic backtracking (ReDoS). Simplify the pattern to avoid nested repetition like (a+)+.';

const NO_GROUP =
  'Pattern has no capture groups. The entire match will be used as the label value. Add capture groups (parentheses) to extract specific parts.';
