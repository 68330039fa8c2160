import { drawClassDiagram } from './class/renderer.ts';
import { drawErDiagram } from './er/renderer.ts';
import { drawFlowchart } from './flowchart/renderer.ts';
import type { Spacing } from './layout/layout.ts';
import { type Diagram, parseMermaid } from './parse.ts';
import { drawSequenceDiagram } from './sequence/renderer.ts';
import { type Drawing, frame, type FrameOptions } from './svg/frame.ts';

/** The spacing options only affect flowcharts and state diagrams. */
export type RenderOptions = FrameOptions & Partial<Spacing>;

/**
 * Returns SVG that is safe to insert into a page, whatever the text contains. Throws if the diagram cannot be drawn
 * correctly.
 */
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
