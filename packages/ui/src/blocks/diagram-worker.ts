// oxlint-disable-next-line import/no-unassigned-import -- has to run before the layout engine is loaded
import './diagram-worker-scope.ts';
import { renderMermaidSvg } from '@zorva-agent/mermaid';

/** CSS variables, so that a new theme recolours the diagrams without another layout. */
const THEME_COLORS = {
  bg: 'var(--background)',
  fg: 'var(--foreground)',
  accent: 'var(--accent)',
  line: 'var(--foreground-30)',
  muted: 'var(--muted-foreground)',
  surface: 'var(--foreground-3)',
  border: 'var(--foreground-20)',
  transparent: true,
};

addEventListener('message', ({ data }: MessageEvent<string>) => postMessage(pictureOf(data)));

function pictureOf(code: string): string {
  try {
    return renderMermaidSvg(code, THEME_COLORS);
  } catch {
    // Expected for diagrams that the renderer does not support. For an empty result, the page shows the code.
    return '';
  }
}
