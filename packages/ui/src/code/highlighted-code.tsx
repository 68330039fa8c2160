import { Fragment, memo, useEffect, useState } from 'react';
import { useShikiTheme } from '../context/shiki-theme.tsx';
import { useIsDark } from '../lib/use-is-dark.ts';
import type { Lines } from './tokenizer.ts';

const CODE_LANGUAGE_ALIASES = new Map(
  Object.entries({
    js: 'javascript',
    ts: 'typescript',
    py: 'python',
    sh: 'bash',
    zsh: 'bash',
    yml: 'yaml',
    rb: 'ruby',
    rs: 'rust',
    kt: 'kotlin',
    'objective-c': 'objc',
  }),
);

/** Longer texts are not highlighted. */
export const MAX_HIGHLIGHTED_LENGTH = 80_000;
const CACHE_SIZE = 200;
/** The browser lays out a block again only if the block has changed, so code that is still arriving stays cheap. */
const LINES_PER_BLOCK = 40;
const ITALIC = 1;
const BOLD = 2;

const cache = new Map<string, Lines>();

interface Highlighted {
  key: string;
  code: string;
  lines?: Lines;
}

export function resolveLanguage(language: string): string {
  const name = language.toLowerCase();
  return CODE_LANGUAGE_ALIASES.get(name) ?? name;
}

/**
 * Shows plain text until the highlighter is done. Nothing moves when the colours appear, because they do not change the
 * size of the text.
 */
export const HighlightedCode = memo(function HighlightedCode({ code, language }: { code: string; language: string }) {
  const lines = useHighlighting(code, resolveLanguage(language));
  if (!lines) return <code>{code}</code>;
  const blockCount = Math.ceil(lines.length / LINES_PER_BLOCK);
  return (
    <code className="block">
      {Array.from({ length: blockCount }, (_, block) => (
        <span key={block} className="block">
          {lines.slice(block * LINES_PER_BLOCK, (block + 1) * LINES_PER_BLOCK).map((tokens, line) => (
            <Fragment key={line}>
              {tokens.map(({ content, color, fontStyle = 0 }, index) => (
                <span
                  key={index}
                  style={{
                    color,
                    fontStyle: fontStyle & ITALIC ? 'italic' : undefined,
                    fontWeight: fontStyle & BOLD ? 600 : undefined,
                  }}
                >
                  {content}
                </span>
              ))}
              {block * LINES_PER_BLOCK + line < lines.length - 1 && '\n'}
            </Fragment>
          ))}
        </span>
      ))}
    </code>
  );
});

function useHighlighting(code: string, language: string): Lines | undefined {
  const isDark = useIsDark();
  const theme = useShikiTheme() ?? (isDark ? 'github-dark' : 'github-light');
  const key = language === 'text' || code.length > MAX_HIGHLIGHTED_LENGTH ? '' : `${theme}:${language}:${code}`;
  const [own, setOwn] = useState<Highlighted>();

  useEffect(() => {
    if (!key) return undefined;
    const wanted = new AbortController();
    const run = async () => {
      const lines =
        cache.get(key) ?? (await (await import('./highlighter.ts')).highlight(code, language, theme, wanted.signal));
      if (lines) remember(key, lines);
      if (!wanted.signal.aborted) setOwn({ key, code, lines });
    };
    run().catch((error: unknown) => console.warn(`Shiki highlighting failed for language "${language}":`, error));
    return () => wanted.abort();
  }, [key, code, language, theme]);

  return own?.key === key ? own.lines : (cache.get(key) ?? (own && continueLines(own, code)));
}

/** Keeps the colours of code that is still being written, until the new colours are there. */
function continueLines({ code: before, lines }: Highlighted, code: string): Lines | undefined {
  if (!lines || !code.startsWith(before)) return undefined;
  const added = code.slice(before.lastIndexOf('\n') + 1).split('\n');
  return [...lines.slice(0, -1), ...added.map((content) => [{ content }])];
}

function remember(key: string, lines: Lines): void {
  // Arriving code is highlighted several times a second. Only its latest state is kept.
  for (const known of cache.keys()) if (key.startsWith(known)) cache.delete(known);
  cache.set(key, lines);
  const [oldest = ''] = cache.keys();
  if (cache.size > CACHE_SIZE) cache.delete(oldest);
}
