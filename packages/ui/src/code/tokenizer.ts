import {
  createHighlighterCoreSync,
  type LanguageRegistration,
  type ThemedToken,
  type ThemeRegistration,
} from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';

export type Lines = Pick<ThemedToken, 'content' | 'color' | 'fontStyle'>[][];

export interface TokenRequest {
  code: string;
  language: string;
  theme: string;
  /** The grammar and the colours are sent only with the first text that needs them. */
  grammar?: LanguageRegistration[];
  colors?: ThemeRegistration;
}

/**
 * Sets no time limit for each line, because that limit would include the time to compile the grammar. The caller limits
 * the time for the whole text.
 */
const LINE_LIMITS = { tokenizeMaxLineLength: 1000, tokenizeTimeLimit: 0 };
/** Every token becomes an element, so the lines after this many tokens are not coloured. */
const MAX_TOKENS = 15_000;

const shiki = createHighlighterCoreSync({
  engine: createJavaScriptRegexEngine({ forgiving: true }),
  langs: [],
  themes: [],
});

export function tokenize({ code, language, theme, grammar, colors }: TokenRequest): Lines {
  if (grammar) shiki.loadLanguageSync(grammar);
  if (colors) shiki.loadThemeSync(colors);
  let count = 0;
  return shiki.codeToTokensBase(code, { lang: language, theme, ...LINE_LIMITS }).map((tokens) => {
    count += tokens.length;
    return count > MAX_TOKENS
      ? [{ content: tokens.map(({ content }) => content).join('') }]
      : tokens.map(({ content, color, fontStyle }) => ({ content, color, fontStyle }));
  });
}
