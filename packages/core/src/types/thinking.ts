export type ThinkingLevel = 'off' | 'think' | 'max';
