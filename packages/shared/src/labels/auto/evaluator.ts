import type { AutoLabelRule, LabelConfig } from '@zorva-agent/core';
import { createLogger } from '../../utils/index.ts';
import { collectAutoLabelRules } from '../tree.ts';
import { formatLabelEntry } from '../values.ts';
import { normalizeValue } from './normalize.ts';
import { compileAutoLabelRule } from './validation.ts';

const log = createLogger('labels');

export interface AutoLabelMatch {
  labelId: string;
  value: string;
  matchedText: string;
}

const MAX_MATCHES_PER_MESSAGE = 10;

/**
 * Returns the labels that the rules of a label tree find in a message. If a rule finds the same value several times,
 * the value is returned once.
 * `limit` runs each search and throws if the search takes too long. This is necessary because people and models write
 * the patterns, and a bad pattern could search for years.
 */
export function evaluateAutoLabels(
  messageText: string,
  labels: LabelConfig[],
  limit: <T>(search: () => T) => T = (search) => search(),
): AutoLabelMatch[] {
  const text = stripCodeBlocks(messageText);
  const matches = new Map<string, AutoLabelMatch>();
  for (const { label, rule } of collectAutoLabelRules(labels)) {
    try {
      for (const match of limit(() => evaluateRegexRule(text, label, rule))) {
        const entry = formatLabelEntry(match.labelId, match.value);
        if (!matches.has(entry)) matches.set(entry, match);
        if (matches.size === MAX_MATCHES_PER_MESSAGE) return [...matches.values()];
      }
    } catch (error) {
      log.warn(`Invalid regex for label "${label.id}": ${rule.pattern}`, error);
    }
  }
  return [...matches.values()];
}

/** Returns every match of one rule. Throws if its pattern is invalid. */
export function evaluateRegexRule(text: string, label: LabelConfig, rule: AutoLabelRule): AutoLabelMatch[] {
  return Array.from(text.matchAll(compileAutoLabelRule(rule)), (match) => ({
    labelId: label.id,
    value: normalizeValue(valueOf(match, rule.valueTemplate), label.valueType),
    matchedText: match[0],
  }));
}

function valueOf(match: RegExpExecArray, template?: string): string {
  if (!template) return match[1] ?? match[0];
  return template.replace(/\$(\d+)/g, (_, group: string) => match[Number(group)] ?? '');
}

/** Removes code, because it contains many texts that look like the value of a label. */
export function stripCodeBlocks(text: string): string {
  return text.replace(/```.*?```/gs, '').replace(/`[^`]+`/g, '');
}
