/**
 * Draws the symbol in the current text colour, hidden from screen readers and sized through
 * className.
 */
export function ZorvaAgentsSymbol({ className }: { className?: string }) {
  return (
    <svg aria-hidden viewBox="0 0 100 100" fill="currentColor" className={className}>
      <path d="M10 20h64v20H52v40H32V40H10z" />
      <rect x={10} y={85} width={64} height={4} rx={2} opacity={0.6} />
    </svg>
  );
}

export { ZorvaAgentsSymbol as TolvanAgentsSymbol };
