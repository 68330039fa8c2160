import { escapeRegex } from '@zorva-agent/shared/utils/escape-regex';
import type { ReactNode } from 'react';

/** The text with every occurrence of the query marked, whatever its case. */
export function highlightMatch(text: string, query: string): ReactNode {
  if (!query.trim() || query.length > text.length) return text;
  // Not by positions in a lower-cased copy: that is longer than the text after some letters.
  const parts = text.split(new RegExp(`(${escapeRegex(query)})`, 'iu'));
  return parts.map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      // No taller than the line: a mark in a line that is cut off would show at the foot of the one above.
      <mark
        key={index}
        className="rounded-xs bg-transparent bg-linear-to-r from-yellow-300/40 to-yellow-300/40 bg-size-[100%_1.25em] bg-center bg-no-repeat text-inherit"
      >
        {part}
      </mark>
    ),
  );
}
