const QUARTERS = [0, 1, 2, 3];

/** Patterns for the start of a line. */
const CATEGORIES = {
  imports: /^(?:import|from|require|use)\b/,
  exports: /^export\b/,
  functions: /^(?:async\s+)?(?:function|const\s+\w+\s*=.*=>|def\s|fn\s)/,
  classes: /^(?:class|struct|interface|type)\s/,
  tests: /^(?:describe|it|test|def test_)\b/,
  comments: /^(?:\/\/|\/\*|#|"""|''')/,
  config: /^["']?\w+["']?\s*[:=]/,
};

/** Describes each quarter of a long file, so that the model can choose a range without reading the file. */
export function outlineOf(lines: string[]): string {
  const length = Math.ceil(lines.length / QUARTERS.length);
  return QUARTERS.map((quarter) => {
    const start = quarter * length;
    const section = lines.slice(start, start + length);
    return `  Lines ${start + 1}-${start + section.length}: ${summarizeSection(section)}`;
  }).join('\n');
}

function summarizeSection(lines: string[]): string {
  const found = Object.entries(CATEGORIES).filter(([, pattern]) => lines.some((line) => pattern.test(line.trim())));
  return found.map(([category]) => category).join(', ') || 'code/text';
}
