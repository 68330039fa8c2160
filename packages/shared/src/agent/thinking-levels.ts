/*
 * Lists the thinking levels and turns a level and a model into a limit on thinking tokens. The
 * list serves both the display names and the check of unknown values. A new level needs an entry
 * in both budget tables, which the compiler demands, and one in the list, which it does not.
 */
import type { ThinkingLevel } from '@zorva-agent/core';

interface ThinkingLevelDefinition {
  id: ThinkingLevel;
  name: string;
  description: string;
}

export const THINKING_LEVELS: readonly ThinkingLevelDefinition[] = [
  { id: 'off', name: 'No Thinking', description: 'Fastest responses, no reasoning' },
  { id: 'think', name: 'Thinking', description: 'Balanced speed and reasoning' },
  { id: 'max', name: 'Max Thinking', description: 'Deepest reasoning for complex tasks' },
];

export const DEFAULT_THINKING_LEVEL: ThinkingLevel = 'think';

/** The most tokens that one turn may use for thinking. */
const TOKEN_BUDGETS: Record<ThinkingLevel, number> = { off: 0, think: 10_000, max: 32_000 };
const HAIKU_TOKEN_BUDGETS: Record<ThinkingLevel, number> = { off: 0, think: 4_000, max: 8_000 };

export function getThinkingTokens(level: ThinkingLevel, modelId: string): number {
  // Finds the word anywhere in the id and in any case: `max` gives 8,000 tokens with it and 32,000
  // without it.
  const isHaiku = modelId.toLowerCase().includes('haiku');
  return (isHaiku ? HAIKU_TOKEN_BUDGETS : TOKEN_BUDGETS)[level];
}

/** Returns the level's display name, or the id itself if it is unknown. */
export function getThinkingLevelName(level: string): string {
  return THINKING_LEVELS.find(({ id }) => id === level)?.name ?? level;
}

export function isValidThinkingLevel(value: unknown): value is ThinkingLevel {
  // A value of another type, such as a number or undefined, equals no id and gives false.
  return THINKING_LEVELS.some(({ id }) => id === value);
}
