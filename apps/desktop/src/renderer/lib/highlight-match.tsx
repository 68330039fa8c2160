import { escapeRegex } from '@zorva-agent/shared/utils/escape-regex';
import type { ReactNode } from 'react';

/** Marks every occurrence of the query in the text. Ignores upper and lower case. */
export function highlightMatch(text: string, query: string): ReactNode {
  if (!query.trim() || query.length > text.length) return text;
  // Does not search in a lower-case copy of the text. Some letters become longer in lower case, so the positions would
  // differ.
  const parts = text.split(new RegExp(`(${escapeRegex(query)})`, 'iu'));
  return parts.map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      // Limits the height of the mark to one line of text. If a text is cut off after some lines, the mark of a hidden
      // line would otherwise be partly visible.
      <mark
        key={index}
        className="rounded-xs bg-transparent bg-linear-to-r from-yellow-300/40 to-yellow-300/40 bg-size-[100%_1.25em] bg-center bg-no-repeat text-inherit"
      >
        {part}
      </mark>
    ),
  );
}
