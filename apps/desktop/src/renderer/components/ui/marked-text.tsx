/** Characters that are not seen, or that change how their neighbours are. Tabs and line feeds show themselves. */
const HIDDEN = /((?![\t\n])[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}])/u;

/** A text on which somebody decides: what it hides is written out. */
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

/** The text, with each hidden character at an odd index. */
export function splitAtHidden(text: string): string[] {
  return text.split(HIDDEN);
}

export function markOf(character: string): string {
  return `U+${character.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}`;
}
