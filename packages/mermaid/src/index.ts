import { drawClassDiagram } from './class/renderer.ts';
import { drawErDiagram } from './er/renderer.ts';
import { drawFlowchart } from './flowchart/renderer.ts';
import type { Spacing } from './layout/layout.ts';
import { type Diagram, parseMermaid } from './parse.ts';
import { drawSequenceDiagram } from './sequence/renderer.ts';
import { type Drawing, frame, type FrameOptions } from './svg/frame.ts';

/** The spacings are those of flowcharts and state diagrams. */
export type RenderOptions = FrameOptions & Partial<Spacing>;

/** SVG that is safe to put into a page, whatever the text holds. Fails for a text that cannot be drawn as it is meant. */
export function renderMermaidSvg(text: string, options: RenderOptions = {}): string {
  return frame(draw(parseMermaid(text), options), options);
}

function draw(diagram: Diagram, options: RenderOptions): Drawing {
  switch (diagram.kind) {
    case 'flowchart':
      return drawFlowchart(diagram, options);
    case 'sequence':
      return drawSequenceDiagram(diagram);
    case 'class':
      return drawClassDiagram(diagram);
    case 'er':
      return drawErDiagram(diagram);
  }
}
