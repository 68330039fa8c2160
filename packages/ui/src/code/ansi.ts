export interface AnsiSegment {
  text: string;
  fg?: string;
  bg?: string;
  bold: boolean;
}

const NORMAL = ['#1a1a1a', '#ef4444', '#22c55e', '#eab308', '#3b82f6', '#a855f7', '#06b6d4', '#e4e4e4'];
const BRIGHT = ['#666666', '#f87171', '#4ade80', '#facc15', '#60a5fa', '#c084fc', '#22d3ee', '#ffffff'];

const ESCAPE = '\u001B';
const STYLE_SEQUENCE = new RegExp(`${ESCAPE}\\[([\\d;]*)m`, 'g');
/** All control sequences except text styles, such as cursor moves, window titles, links and the bell. */
const OTHER_SIGNS = new RegExp(
  [
    `${ESCAPE}\\[(?![\\d;]*m)[0-?]*[ -/]*(?:[@-~]|$)`,
    `${ESCAPE}[\\]PX^_][^\u0007${ESCAPE}\\n]*(?:\u0007|${ESCAPE}\\\\)?`,
    `${ESCAPE}(?!\\[)[ -/]*[0-~]?`,
    `[\u0000-\u0008\u000B\u000C\u000E-\u001A\u001C-\u001F\u007F]`,
  ].join('|'),
  'g',
);

/**
 * Returns undefined for black and white text without a background, because black is invisible in the dark theme and
 * white in the light theme. The caller then uses the theme's text colour.
 */
export function textColorOf({ fg, bg }: Pick<AnsiSegment, 'fg' | 'bg'>): string | undefined {
  return !bg && [NORMAL[0], NORMAL[7], BRIGHT[7]].includes(fg) ? undefined : fg;
}

export function stripAnsi(text: string): string {
  return text.replace(OTHER_SIGNS, '').replace(STYLE_SEQUENCE, '');
}

export function parseAnsiSegments(output: string): AnsiSegment[] {
  const segments: AnsiSegment[] = [];
  let style: Omit<AnsiSegment, 'text'> = { bold: false };
  // Texts stand at even positions, and the style codes between them at odd positions.
  for (const [index, part] of output.replace(OTHER_SIGNS, '').split(STYLE_SEQUENCE).entries()) {
    if (index % 2 === 0) {
      if (part) segments.push({ text: part, ...style });
      continue;
    }
    const codes = part.split(';').map(Number);
    for (let at = 0; at < codes.length; at++) {
      const code = codes[at] ?? 0;
      if (code === 0) style = { bold: false };
      else if (code === 1 || code === 22) style.bold = code === 1;
      else if (code === 39) style.fg = undefined;
      else if (code === 49) style.bg = undefined;
      // Extended colours are not shown. This skips their arguments: a 2 and three colour values, or a 5 and a palette
      // index.
      else if (code === 38 || code === 48) at += codes[at + 1] === 2 ? 4 : 2;
      else {
        style.fg = NORMAL[code - 30] ?? BRIGHT[code - 90] ?? style.fg;
        style.bg = NORMAL[code - 40] ?? BRIGHT[code - 100] ?? style.bg;
      }
    }
  }
  return segments;
}
