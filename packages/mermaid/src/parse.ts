import { type ClassDiagram, parseClassDiagram } from './class/parser.ts';
import { type ErDiagram, parseErDiagram } from './er/parser.ts';
import type { MermaidGraph } from './flowchart/graph.ts';
import { FLOWCHART_HEADER, parseFlowchart } from './flowchart/parser.ts';
import { parseStateDiagram } from './flowchart/state-parser.ts';
import { parseSequenceDiagram, type SequenceDiagram } from './sequence/parser.ts';
import { checkLimit } from './text/limits.ts';
import { type Line, prepareLines } from './text/lines.ts';

// Import this file to check a text without drawing it. Nothing that it imports loads the layout engine.

export type Diagram = MermaidGraph | SequenceDiagram | ClassDiagram | ErDiagram;

const KINDS: { header: RegExp; parse: (body: Line[], header: string) => Diagram }[] = [
  { header: FLOWCHART_HEADER, parse: parseFlowchart },
  { header: /^stateDiagram(-v2)?$/i, parse: parseStateDiagram },
  { header: /^sequenceDiagram$/i, parse: parseSequenceDiagram },
  { header: /^classDiagram$/i, parse: parseClassDiagram },
  { header: /^erDiagram$/i, parse: parseErDiagram },
];

/**
 * Throws an error with the reason if a part of the text is not understood or cannot be drawn. Without this part, the
 * diagram would be wrong.
 */
export function parseMermaid(text: string): Diagram {
  checkLimit('characters', text.length);
  const [header, ...body] = prepareLines(text);
  if (!header) throw new Error('Empty mermaid diagram');
  const kind = KINDS.find((candidate) => candidate.header.test(header.text));
  if (!kind) {
    throw new Error(
      `Invalid mermaid header: "${header.text}". Expected "graph TD", "flowchart LR", "stateDiagram-v2", etc.`,
    );
  }
  return kind.parse(body, header.text);
}
