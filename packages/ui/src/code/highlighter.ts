import { createHighlighterCore, type GrammarState, type HighlighterCore, type ThemedToken } from 'shiki/core';
import { createJavaScriptRegexEngine } from 'shiki/engine/javascript';
import { bundledLanguages } from 'shiki/langs';
import { bundledThemes } from 'shiki/themes';

export type Lines = ThemedToken[][];

/** A line that runs out of time stays in one colour, and the first also pays for compiling the grammar. */
const LINE_LIMITS = { tokenizeMaxLineLength: 1000, tokenizeTimeLimit: 10_000 };
const WORK_MS = 12;

const languages = new Map(Object.entries(bundledLanguages));
const themes = new Map(Object.entries(bundledThemes));
let highlighter: Promise<HighlighterCore> | undefined;

/** Colours a text in small portions, so that the page goes on answering. Nothing for a language without a grammar. */
export async function highlight(code: string, language: string, theme: string): Promise<Lines | undefined> {
  const grammar = languages.get(language);
  if (!grammar) return undefined;
  const colors = themes.get(theme);
  if (!colors) throw new Error(`Unknown theme "${theme}"`);
  const shiki = await (highlighter ??= createHighlighterCore({
    engine: createJavaScriptRegexEngine({ forgiving: true }),
  }));
  await Promise.all([shiki.loadLanguage(grammar), shiki.loadTheme(colors)]);

  const lines: Lines = [];
  let grammarState: GrammarState | undefined;
  let pauseAt = 0;
  for (const line of code.split(/\r?\n/)) {
    if (performance.now() > pauseAt) {
      await new Promise((resume) => setTimeout(resume));
      pauseAt = performance.now() + WORK_MS;
    }
    const result = shiki.codeToTokens(line, {
      lang: language,
      theme,
      grammarState,
      ...LINE_LIMITS,
    });
    grammarState = result.grammarState;
    lines.push(result.tokens[0] ?? []);
  }
  return lines;
}
