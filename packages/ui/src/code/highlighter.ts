import { bundledLanguages } from 'shiki/langs';
import { bundledThemes } from 'shiki/themes';
import { WorkerQueue } from '../lib/worker-queue.ts';
import type { Lines, TokenRequest } from './tokenizer.ts';

// Grammars run in a worker, because their patterns can take very long for a single line and cannot be interrupted.

const TIME_LIMIT_MS = 20_000;

const languages = new Map(Object.entries(bundledLanguages));
const themes = new Map(Object.entries(bundledThemes));

/** The grammars and themes that the current worker has already received. */
const known = new Set<unknown>();
const tokenizer = new WorkerQueue<TokenRequest, Lines>(TIME_LIMIT_MS, () => {
  known.clear();
  return new Worker(new URL('./tokenizer-worker.ts', import.meta.url), { type: 'module' });
});

/**
 * Returns the lines of the code with their colours. Returns undefined if the language has no grammar, or if the request
 * was aborted while it was waiting for the worker.
 */
export async function highlight(
  code: string,
  language: string,
  theme: string,
  signal: AbortSignal,
): Promise<Lines | undefined> {
  const loadGrammar = languages.get(language);
  if (!loadGrammar) return undefined;
  const loadColors = themes.get(theme);
  if (!loadColors) throw new Error(`Unknown theme "${theme}"`);
  const [{ default: grammar }, { default: colors }] = await Promise.all([loadGrammar(), loadColors()]);
  return tokenizer.ask(() => ({ code, language, theme, grammar: once(grammar), colors: once(colors) }), signal);
}

function once<Part>(part: Part): Part | undefined {
  if (known.has(part)) return undefined;
  known.add(part);
  return part;
}
