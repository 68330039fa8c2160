import { flowchartRequest } from '../packages/mermaid/src/flowchart/renderer.ts';
import { renderMermaidSvg } from '../packages/mermaid/src/index.ts';
import { runLayoutSync } from '../packages/mermaid/src/layout/engine.ts';
import { buildLayoutGraph } from '../packages/mermaid/src/layout/layout.ts';
import { parseMermaid } from '../packages/mermaid/src/parse.ts';
import { type Figure, percentile, takeTurns } from './figures.ts';

const TURNS = 21;

/** Compares the whole conversion from text to SVG with the layout engine alone. Both get the same graph. */
export async function measureDiagrams(): Promise<Figure[]> {
  const figures: Figure[] = [];
  for (const boxes of [15, 100]) {
    const text = flowchart(boxes);
    const diagram = parseMermaid(text);
    if (diagram.kind !== 'flowchart') throw new Error('The sample is no flowchart');
    const times = await takeTurns(TURNS, {
      ours: async () => timed(() => renderMermaidSvg(text)),
      bare: async () => {
        const { root } = buildLayoutGraph(flowchartRequest(diagram));
        return timed(() => runLayoutSync(root));
      },
    });
    figures.push({
      name: `flowchart of ${boxes} boxes`,
      unit: 'ms',
      ...percentile(50, times),
      aim: 1.3,
      basis: `median of ${TURNS}`,
    });
  }
  return figures;
}

/** Returns a flowchart in the form of a tree. Every fifth box is a decision with an arrow back to an earlier box. */
function flowchart(boxes: number): string {
  const lines = Array.from({ length: boxes - 1 }, (_, index) => {
    const box = index + 1;
    const link = `n${Math.floor(index / 2)} --> n${box}`;
    return box % 5 ? `${link}[Step ${box}]` : `${link}{確認 ${box}} -->|no| n${box - 3}`;
  });
  return ['flowchart TD', ...lines].join('\n');
}

function timed(work: () => unknown): number {
  const start = performance.now();
  work();
  return performance.now() - start;
}
