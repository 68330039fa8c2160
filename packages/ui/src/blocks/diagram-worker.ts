// oxlint-disable-next-line import/no-unassigned-import -- has to run before the layout engine is loaded
import './diagram-worker-scope.ts';
import { renderMermaidSvg } from '@zorva-agent/mermaid';

/** The page resolves these, so a change of theme draws nothing anew. */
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
    // Expected of every kind and syntax that the renderer lacks. The code is shown, and says it all.
    return '';
  }
}
