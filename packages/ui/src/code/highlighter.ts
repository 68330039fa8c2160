import { bundledLanguages } from 'shiki/langs';
import { bundledThemes } from 'shiki/themes';
import type { Lines, TokenRequest } from './tokenizer.ts';

// A grammar's patterns can take any time for a single line, and nothing interrupts a pattern. So they run in a worker.

const TIME_LIMIT_MS = 20_000;

const languages = new Map(Object.entries(bundledLanguages));
const themes = new Map(Object.entries(bundledThemes));

/** With the grammars and themes that it has been given. */
let running: { worker: Worker; known: Set<unknown> } | undefined;
let queue: Promise<unknown> = Promise.resolve();

/** Nothing for a language without a grammar, or for a text that is no longer wanted when its turn comes. */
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
  const lines = queue.then(() => (signal.aborted ? undefined : ask({ code, language, theme, grammar, colors })));
  // The caller hears of a failure.
  queue = lines.catch(() => undefined);
  return lines;
}

async function ask({ grammar, colors, ...text }: TokenRequest): Promise<Lines> {
  const { worker, known } = (running ??= {
    worker: new Worker(new URL('./tokenizer-worker.ts', import.meta.url), { type: 'module' }),
    known: new Set(),
  });
  const ifNew = <Part>(part: Part) => (known.has(part) ? undefined : part);
  const settled = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  try {
    return await new Promise<Lines>((resolve, reject) => {
      const { signal } = settled;
      worker.addEventListener('message', ({ data }) => resolve(data), { signal });
      worker.addEventListener('error', ({ message }) => reject(new Error(message)), { signal });
      timer = setTimeout(() => reject(new Error('The text takes too long to highlight')), TIME_LIMIT_MS);
      worker.postMessage({ ...text, grammar: ifNew(grammar), colors: ifNew(colors) } satisfies TokenRequest, []);
      known.add(grammar).add(colors);
    });
  } catch (error) {
    worker.terminate();
    running = undefined;
    throw error;
  } finally {
    settled.abort();
    clearTimeout(timer);
  }
}
