import type { ResponseContent } from './turn-utils.ts';

export const STREAMING_BUFFER_CONFIG = {
  MIN_BUFFER_MS: 500,
  MAX_BUFFER_MS: 2500,
  TIMEOUT_MIN_WORDS: 5,
  MIN_WORDS_CODE: 15,
  MIN_WORDS_HEADER: 12,
  MIN_WORDS_LIST: 20,
  MIN_WORDS_QUESTION: 8,
  MIN_WORDS_STANDARD: 40,
  HIGH_WORD_COUNT: 60,
  CONTENT_THROTTLE_MS: 300,
} as const;

const config = STREAMING_BUFFER_CONFIG;

/** How many words a streaming text needs before it is shown, depending on what it contains. */
const SHAPES = [
  ['code_block', config.MIN_WORDS_CODE, /```/],
  ['header', config.MIN_WORDS_HEADER, /^#{1,4}\s/m],
  ['list', config.MIN_WORDS_LIST, /^[ \t]*([-*•]|\d+\.)\s/m],
  ['question', config.MIN_WORDS_QUESTION, /[?？]\s*$/],
  ['threshold_met', config.MIN_WORDS_STANDARD, /[.!?:。！？：]\s*$|\n\s*\n|\n\s*#{1,4}\s/],
  ['high_word_count', config.HIGH_WORD_COUNT, /^/],
] as const;

/** A word, or two characters of a Japanese or Chinese text, because such a text has no spaces. */
const WORD = /[\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]{1,2}|[^\s\p{sc=Han}\p{sc=Hira}\p{sc=Kana}]+/gu;

export interface BufferDecision {
  shouldShow: boolean;
  reason: 'complete' | 'min_time' | 'timeout' | 'buffering' | (typeof SHAPES)[number][0];
  wordCount: number;
}

/** Holds back the first words of a streaming answer until there is enough to read. */
export function shouldShowStreamingContent(
  text: string,
  isStreaming: boolean,
  streamStartTime?: number,
): BufferDecision {
  const wordCount = text.match(WORD)?.length ?? 0;
  if (!isStreaming) return { shouldShow: true, reason: 'complete', wordCount };
  const age = streamStartTime === undefined ? 0 : Date.now() - streamStartTime;
  if (age < config.MIN_BUFFER_MS) return { shouldShow: false, reason: 'min_time', wordCount };
  if (age > config.MAX_BUFFER_MS && wordCount >= config.TIMEOUT_MIN_WORDS)
    return { shouldShow: true, reason: 'timeout', wordCount };
  const [reason] = SHAPES.find(([, words, shape]) => wordCount >= words && shape.test(text)) ?? [];
  return { shouldShow: reason !== undefined, reason: reason ?? 'buffering', wordCount };
}

export function isResponseBuffering(response?: ResponseContent): boolean {
  return Boolean(
    response?.isStreaming && !shouldShowStreamingContent(response.text, true, response.streamStartTime).shouldShow,
  );
}
