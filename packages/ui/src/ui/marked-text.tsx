import { markOf, splitAtHidden } from '../lib/hidden-characters.ts';

/**
 * Shows a name, command or other text that must not look like a different one. Writes out the characters that are
 * invisible or change the order of the text.
 */
export function MarkedText({ text }: { text: string }) {
  return splitAtHidden(text).map((part, index) =>
    index % 2 === 0 ? (
      part
    ) : (
      <mark
        key={index}
        className="mx-px rounded-xs bg-destructive/15 px-0.5 font-mono text-[10px] text-destructive-text"
      >
        {markOf(part)}
      </mark>
    ),
  );
}
