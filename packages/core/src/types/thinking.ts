/**
 * Lists the thinking levels once, as values from which the type is derived.
 */
export const THINKING_LEVEL_ORDER = ['off', 'think', 'max'] as const;

export type ThinkingLevel = (typeof THINKING_LEVEL_ORDER)[number];
