import type { ElkExtendedEdge, ElkNode, LayoutOptions } from 'elkjs/lib/elk-api.js';
import { runLayoutSync } from './engine.ts';
import { type Box, centerOf, type Direction, evenSize, type Point, type Size } from './geometry.ts';
import { nearestOnRoute, orthogonalizePoints, rounded, runsOf, type Span } from './routes.ts';

// Calculates positions and routes for boxes and links. Only this folder uses the layout engine.

/**
 * A box or a group. The layout engine receives a generated id, such as "n5", instead of this `id`, because a diagram
 * can use any text as a name.
 */
export interface Item {
  id: string;
  parent?: Item;
  direction?: Direction;
}

export interface Link {
  source: Item;
  target: Item;
  labelSize?: Size;
}

export interface Spacing {
  padding: number;
  nodeSpacing: number;
  layerSpacing: number;
}

export interface LayoutRequest<AnyLink extends Link> {
  direction: Direction;
  spacing: Spacing;
  /** The length of the straight parts at both ends of a link, where its markers are drawn. */
  endRoom: number;
  /**
   * Centres each box above the boxes that it links to, even if the diagram is not a tree. This adds a bend to some
   * links.
   */
  centersParents?: boolean;
  boxes: Map<Item, Size>;
  /** The groups with the sizes of their headers. A parent comes before its children. */
  groups?: Map<Item, Size>;
  links: AnyLink[];
}

export interface Route {
  points: Point[];
  labelCenter?: Point;
}

export interface Layout<AnyLink> {
  size: Size;
  boxOf: (item: Item) => Box;
  links: (AnyLink & Route)[];
}

const ENGINE_DIRECTIONS = { TD: 'DOWN', BT: 'UP', LR: 'RIGHT', RL: 'LEFT' };
const GROUP_PADDING = 16;

/** With more links, the search for the best layout can take many seconds, so the quick options are used. */
const MANY_LINKS = 80;
const QUICK_OPTIONS = {
  'elk.layered.cycleBreaking.strategy': 'GREEDY',
  'elk.layered.thoroughness': '1',
  'elk.layered.crossingMinimization.greedySwitch.type': 'OFF',
};
/** Keeps siblings in the order of the text, unless more links would cross. */
const IN_WRITTEN_ORDER = { 'elk.layered.considerModelOrder.strategy': 'NODES_AND_EDGES' };

/** Returns absolute positions in whole pixels. Throws if a link has no route. */
export function layoutGraph<AnyLink extends Link>(request: LayoutRequest<AnyLink>): Layout<AnyLink> {
  // The engine has an option for the minimum width of a group. It does not work in every direction, and does not centre
  // the content. So a group that is narrower than its title is laid out again with more padding.
  const widening = new Map<Item, number>();
  for (let attempt = 1; ; attempt++) {
    const layout = layoutOnce(request, widening);
    let isWideEnough = true;
    for (const [group, header] of request.groups ?? []) {
      const lack = header.width - layout.boxOf(group).width;
      if (lack <= 0) continue;
      isWideEnough = false;
      widening.set(group, (widening.get(group) ?? 0) + Math.ceil(lack / 2));
    }
    if (isWideEnough || attempt === 3) return layout;
  }
}

function layoutOnce<AnyLink extends Link>(
  request: LayoutRequest<AnyLink>,
  widening: Map<Item, number>,
): Layout<AnyLink> {
  const { links } = request;
  const { root, idOf, pieceIds } = buildLayoutGraph(request, widening);
  const result = runLayoutSync(root);
  const boxes = new Map<string, Box>();
  const edges = new Map<string, ElkExtendedEdge>();
  (function collect(node: ElkNode, origin: Point) {
    const corner = { x: origin.x + (node.x ?? 0), y: origin.y + (node.y ?? 0) };
    const { x, y } = rounded(corner);
    const far = rounded({ x: corner.x + (node.width ?? 0), y: corner.y + (node.height ?? 0) });
    boxes.set(node.id, { x, y, width: far.x - x, height: far.y - y });
    for (const edge of node.edges ?? []) edges.set(edge.id, edge);
    for (const child of node.children ?? []) collect(child, corner);
  })(result, { x: 0, y: 0 });

  const routes = pieceIds.map((ids) => joinPieces(ids.map((id) => found(edges.get(id)))));
  const corners = [...boxes.values()].map((box): Span => [box, { x: box.x + box.width, y: box.y + box.height }]);
  const runs = routes.map(({ points }) => runsOf(points));
  return {
    size: { width: Math.ceil(result.width ?? 0), height: Math.ceil(result.height ?? 0) },
    boxOf: (item) => found(boxes.get(idOf(item))),
    links: links.map((link, index) => {
      const { points, labelCenter } = found(routes[index]);
      const others = runs.filter((own) => own !== runs[index]).flat();
      const straight = orthogonalizePoints(points, [...corners, ...others]);
      // The label of a link from a box to itself stays beside the link.
      const isInline = labelCenter && link.source !== link.target;
      return { ...link, points: straight, labelCenter: isInline ? nearestOnRoute(straight, labelCenter) : labelCenter };
    }),
  };
}

/**
 * Creates the graph for the layout engine. A link can consist of several edges, so `pieceIds` lists the edge ids of
 * each link, from its source to its target.
 */
export function buildLayoutGraph(request: LayoutRequest<Link>, widening = new Map<Item, number>()) {
  const { boxes, groups = new Map<Item, Size>(), spacing, links } = request;
  // Groups are laid out together if possible, because fewer links cross then. The engine cannot do this if the groups
  // have different directions, or if a group has a link to its own content.
  const isSeparate =
    [...groups.keys()].some((group) => group.direction && group.direction !== request.direction) ||
    links.some(({ source, target }) => groups.has(source) || groups.has(target));
  let count = 0;
  const newId = () => `n${count++}`;
  const directionOf = (item?: Item): Direction =>
    item ? (item.direction ?? directionOf(item.parent)) : request.direction;

  const root: ElkNode = {
    id: newId(),
    layoutOptions: {
      ...layerOptions(request, request.direction),
      'elk.padding': padding(spacing.padding, spacing.padding, spacing.padding),
      'elk.hierarchyHandling': isSeparate || groups.size === 0 ? 'SEPARATE_CHILDREN' : 'INCLUDE_CHILDREN',
      'elk.json.edgeCoords': 'ROOT',
    },
  };
  const nodes = new Map<Item, ElkNode>();
  for (const [item, size] of boxes) {
    nodes.set(item, { id: newId(), ...evenSize(size) });
  }
  for (const [group, header] of groups) {
    const isFilled = [...boxes.keys(), ...groups.keys()].some((item) => item.parent === group);
    const layoutOptions = {
      ...layerOptions(request, directionOf(group)),
      'elk.padding': padding(header.height + GROUP_PADDING, GROUP_PADDING + (widening.get(group) ?? 0), GROUP_PADDING),
    };
    const emptySize = evenSize({ width: Math.max(header.width, 60), height: header.height + 2 * GROUP_PADDING });
    nodes.set(group, isFilled ? { id: newId(), layoutOptions } : { id: newId(), ...emptySize });
  }
  const nodeOf = (item?: Item) => (item ? found(nodes.get(item)) : root);
  for (const [item, node] of nodes) (nodeOf(item.parent).children ??= []).push(node);

  const crossings = links.map(({ source, target }) => {
    const [aroundSource, aroundTarget] = [ancestorsOf(source), ancestorsOf(target)];
    const left = aroundSource.filter((group) => !aroundTarget.includes(group));
    const entered = aroundTarget.filter((group) => !aroundSource.includes(group)).toReversed();
    return { left, entered, common: aroundSource[left.length] };
  });
  const crossed = new Set(crossings.flatMap(({ left, entered }) => [...left, ...entered]));

  const pieceIds = links.map(({ source, target, labelSize }, linkIndex) => {
    const { left, entered, common } = found(crossings[linkIndex]);
    // If groups are laid out separately, a link crosses each border through a port, which is a point on the border.
    const portOn = (group: Item) => {
      const port = { id: newId(), width: 0, height: 0 };
      (nodeOf(group).ports ??= []).push(port);
      return port.id;
    };
    // A link between a group and something inside it starts or ends at the group's border.
    const isInward = entered[0] === source;
    const isOutward = left.at(-1) === target;
    // A link to a group with ports also ends at a port. Without the port, the link would end in the group's corner.
    const endOn = (item: Item) => (crossed.has(item) && !isInward && !isOutward ? portOn(item) : nodeOf(item).id);
    const stops = [endOn(source), ...(isSeparate ? [...left, ...entered].map(portOn) : []), endOn(target)];
    const owners = isSeparate ? [...left, common, ...entered] : [common];
    const pieces = owners
      .map((owner, index) => ({ owner, from: found(stops[index]), to: found(stops[index + 1]) }))
      .slice(isInward ? 1 : 0, isOutward ? -1 : undefined);
    const labelled = pieces.find(({ owner }) => owner === common) ?? pieces[0];

    return pieces.map((piece) => {
      const edge: ElkExtendedEdge = { id: newId(), sources: [piece.from], targets: [piece.to] };
      if (labelSize && piece === labelled) {
        // The engine ignores a label without a text, so this one has a placeholder.
        edge.labels = [
          { text: '-', ...labelSize, layoutOptions: { 'elk.edgeLabels.inline': String(source !== target) } },
        ];
      }
      (nodeOf(piece.owner).edges ??= []).push(edge);
      return edge.id;
    });
  });
  return { root, pieceIds, idOf: (item: Item) => nodeOf(item).id };
}

function layerOptions(request: LayoutRequest<Link>, direction: Direction): LayoutOptions {
  const { spacing, endRoom, links, groups } = request;
  const isTree = new Set(links.map(({ target }) => target)).size === links.length;
  return {
    'elk.algorithm': 'layered',
    'elk.direction': ENGINE_DIRECTIONS[direction],
    'elk.edgeRouting': 'ORTHOGONAL',
    'elk.spacing.nodeNode': String(spacing.nodeSpacing),
    'elk.spacing.componentComponent': String(spacing.nodeSpacing),
    'elk.spacing.edgeNode': '16',
    'elk.spacing.nodeSelfLoop': String(endRoom + 4),
    'elk.layered.spacing.nodeNodeBetweenLayers': String(spacing.layerSpacing),
    'elk.layered.spacing.edgeNodeBetweenLayers': String(endRoom),
    // If links form a circle, as in `a --> b --> a`, the box that comes first in the text is also the first in the
    // diagram.
    'elk.layered.cycleBreaking.strategy': 'DEPTH_FIRST',
    ...((isTree || request.centersParents) && { 'elk.layered.nodePlacement.bk.fixedAlignment': 'BALANCED' }),
    ...(links.length > MANY_LINKS ? QUICK_OPTIONS : !groups?.size && IN_WRITTEN_ORDER),
  };
}

function padding(top: number, sides: number, bottom: number): string {
  return `[top=${top},left=${sides},bottom=${bottom},right=${sides}]`;
}

/** Returns the groups around an item, from the innermost to the outermost. */
function ancestorsOf({ parent }: Item): Item[] {
  return parent ? [parent, ...ancestorsOf(parent)] : [];
}

function joinPieces(pieces: ElkExtendedEdge[]): Route {
  const points = pieces.flatMap((piece) => {
    const { startPoint, bendPoints = [], endPoint } = found(piece.sections?.[0]);
    return [startPoint, ...bendPoints, endPoint];
  });
  const label = pieces.find((piece) => piece.labels?.length)?.labels?.[0];
  const labelCenter = label && rounded(centerOf({ x: 0, y: 0, width: 0, height: 0, ...label }));
  return { points, labelCenter };
}

function found<Value>(value: Value | undefined): Value {
  if (value === undefined) throw new Error('The layout left a box or a link without a place');
  return value;
}
