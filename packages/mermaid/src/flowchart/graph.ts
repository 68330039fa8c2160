import type { Direction } from '../layout/geometry.ts';
import { checkLimit, checkSize } from '../text/limits.ts';
import { DIRECTION, type Line, type LineReader, getOrCreate, type Scope } from '../text/lines.ts';
import type { NodeShape } from './shapes.ts';
import type { StyleProps } from './styles.ts';

export interface MermaidNode {
  id: string;
  label: string;
  shape: NodeShape;
  style?: StyleProps;
  parent?: MermaidSubgraph;
}

/** A group of nodes, or a composite state in a state diagram. */
export interface MermaidSubgraph {
  id: string;
  label: string;
  direction?: Direction;
  parent?: MermaidSubgraph;
}

export interface EdgeLook {
  label: string;
  style: 'solid' | 'dotted' | 'thick';
  hasArrowStart: boolean;
  hasArrowEnd: boolean;
}

export interface MermaidEdge extends EdgeLook {
  source: MermaidNode | MermaidSubgraph;
  target: MermaidNode | MermaidSubgraph;
}

export interface MermaidGraph {
  kind: 'flowchart';
  direction: Direction;
  nodes: MermaidNode[];
  /** Each group comes after its parent. */
  subgraphs: MermaidSubgraph[];
  edges: MermaidEdge[];
}

/**
 * A node, or only a name, such as the "a" in `a --> b`. A name can also mean a group, because a later line can declare
 * a group with this name.
 */
export type Reference = MermaidNode | string;

/** Collects the nodes, groups and links of a flowchart or a state diagram. */
export class GraphBuilder {
  readonly scopes: Scope[] = [];
  direction: Direction = 'TD';
  readonly #nodes = new Map<string, MermaidNode>();
  readonly #withText = new Set<MermaidNode>();
  readonly #subgraphs: MermaidSubgraph[] = [];
  readonly #open: { group: MermaidSubgraph; named: MermaidNode[] }[] = [];
  readonly #edges: { source: Reference; target: Reference; look: EdgeLook }[] = [];
  readonly #bareShape: NodeShape;

  constructor(bareShape: NodeShape) {
    this.#bareShape = bareShape;
  }

  get innermost(): MermaidSubgraph | undefined {
    return this.#open.at(-1)?.group;
  }

  group(id: string): MermaidSubgraph | undefined {
    return this.#subgraphs.find((group) => group.id === id);
  }

  name(id: string): MermaidNode {
    const node = getOrCreate(this.#nodes, id, () => ({ id, label: id, shape: this.#bareShape }));
    this.#open.at(-1)?.named.push(node);
    return node;
  }

  /** Sets the label and shape of a node. Returns false if the node already has them. */
  describe(node: MermaidNode, label: string, shape: NodeShape): boolean {
    if (this.#withText.has(node)) return false;
    this.#withText.add(Object.assign(node, { label, shape }));
    return true;
  }

  link(sources: Reference[], targets: Reference[], look: EdgeLook): void {
    checkLimit('links', this.#edges.length + sources.length * targets.length);
    for (const source of sources) for (const target of targets) this.#edges.push({ source, target, look });
  }

  addGroup(id: string, label: string): MermaidSubgraph {
    const group = { id, label, parent: this.innermost };
    checkLimit('boxes', this.#subgraphs.push(group));
    return group;
  }

  /** Opens a group. If several groups mention a node, the node belongs to the group that is closed first. */
  open(group: MermaidSubgraph, line: Line, closer: RegExp): void {
    this.#open.push({ group, named: [] });
    const onClose = () => this.#open.pop()?.named.forEach((node) => (node.parent ??= group));
    this.scopes.push({ line, closer, onClose });
  }

  /**
   * Reads lines such as `direction LR`. They set the direction of the innermost open group, or of `outside` if no group
   * is open.
   */
  directionReader(outside?: { direction: Direction }): LineReader {
    return [
      DIRECTION,
      ([code = '']) => {
        const owner = this.innermost ?? outside;
        if (owner) owner.direction = toDirection(code);
      },
    ];
  }

  /**
   * Returns the finished graph. If a node and a group have the same id, as in `a --> b` and `subgraph b`, `isGroup`
   * decides whether the node stands for the group.
   */
  finish(isGroup = (node: MermaidNode) => !this.#withText.has(node)): MermaidGraph {
    const nodes = [...this.#nodes.values()].filter((node) => {
      const group = this.group(node.id);
      if (!group || !isGroup(node)) return true;
      if (this.#withText.has(node) && node.label !== group.label) {
        group.label = group.label === group.id ? node.label : `${group.label}\n${node.label}`;
      }
      return false;
    });
    checkSize(nodes.length + this.#subgraphs.length, this.#edges.length);
    const resolve = (end: Reference) => (typeof end === 'string' ? (this.group(end) ?? this.name(end)) : end);
    const edges = this.#edges.map(({ source, target, look }) => ({
      ...look,
      source: resolve(source),
      target: resolve(target),
    }));
    checkLimit(
      'places where a link crosses the border of a group',
      edges.reduce((sum, edge) => sum + countCrossings(edge), 0),
    );
    return { kind: 'flowchart', direction: this.direction, nodes, subgraphs: this.#subgraphs, edges };
  }
}

export function toDirection(code: string): Direction {
  return (['LR', 'RL', 'BT'] as const).find((direction) => direction === code.toUpperCase()) ?? 'TD';
}

function countCrossings({ source, target }: MermaidEdge): number {
  const crossed = new Set<MermaidSubgraph>();
  for (const end of [source, target]) {
    for (let group = end.parent; group; group = group.parent) if (!crossed.delete(group)) crossed.add(group);
  }
  return crossed.size;
}
