/**
 * Draws the wordmark as SVG text in the current text colour, hidden from screen readers. The
 * caller sets its size through className.
 */
export function ZorvaAgentsLogo({ className }: { className?: string }) {
  return (
    <svg aria-hidden viewBox="0 0 400 50" fill="currentColor" className={className}>
      <text
        y={38}
        fontFamily="system-ui, -apple-system, sans-serif"
        fontSize={36}
        fontWeight={700}
        letterSpacing="-0.02em"
      >
        Tolvan Agents
      </text>
    </svg>
  );
}

export { ZorvaAgentsLogo as TolvanAgentsLogo };
