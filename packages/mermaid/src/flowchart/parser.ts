import { ANY_LINE, type Line, type LineReader, normalizeBrTags, readLines, whole } from '../text/lines.ts';
import { type EdgeLook, GraphBuilder, type MermaidGraph, type Reference, toDirection } from './graph.ts';
import { WRITTEN_SHAPES } from './shapes.ts';
import { type StyleProps, parseStyleProps } from './styles.ts';

export const FLOWCHART_HEADER = /^(?:graph|flowchart)\s+(?:TD|TB|LR|BT|RL)$/i;

const ID_PART = String.raw`[\p{L}\p{M}\p{N}_]+`;
export const ID = `${ID_PART}(?:-${ID_PART})*`;
const IDS = `${ID}(?:,${ID})*`;

const NODE_ID = new RegExp(`^${ID}`, 'u');
const CLASS_SUFFIX = /^:::(\w+(?:-\w+)*)/;
/**
 * Matches a link. An "o" or "x" directly after the link, as in "A---oB", is a marker and not the start of a name. Links
 * with such markers are not supported, so the pattern does not match them.
 */
const LINK = /^(<?)(--->|-->|-\.->|==>|(?:---|-\.-|===)(?![xo]))(?:\s?\|("[^"]*"|[^|]*)\|)?\s?/;
/** A link with a label inside, such as `a -- yes --> b`. The label ends where the second half of the arrow begins. */
const LINK_AROUND_TEXT =
  /^(<?)(?:-\.|(?:--|==)(?![xo]))(?![-.=>])\s?("[^"]*"\s?|(?:(?!--|==|\.-|-\.).)+)(--->|-->|\.->|==>|(?:---|\.-|===)(?![xo]))\s?/;
const OPENING_BRACKETS: Record<string, string> = { ']': '[', ')': '(', '}': '{' };

const GROUP_WITH_ID = whole`subgraph (${ID}) ?\[("[^"]*"|[^[\]]+)\]`;
const GROUP_WITH_TITLE = whole`subgraph ("[^"]*"|(?!.*(?::::|--|==|-\.-))[^[\]{}"]+)`;
const CLASS = whole`class (${IDS}) (\w+)`;
const STYLE = whole`style (${IDS}) (.+)`;

export function parseFlowchart(body: Line[], header: string): MermaidGraph {
  const builder = new GraphBuilder('rectangle');
  builder.direction = toDirection(header.slice(-2));
  const classDefs = new Map<string, StyleProps>();
  const classNames = new Map<string, string>();
  const styles = new Map<string, StyleProps>();

  const openGroup = (id: string, title: string, line: Line) =>
    builder.open(builder.addGroup(id, normalizeBrTags(title)), line, /^end$/);
  const readers: LineReader[] = [
    [/^classDef\s(\w+)\s(.+)$/, ([name = '', props = '']) => void classDefs.set(name, parseStyleProps(props))],
    [CLASS, ([ids = '', name = '']) => ids.split(',').forEach((id) => classNames.set(id, name))],
    [
      STYLE,
      ([ids = '', props = '']) => {
        const style = parseStyleProps(props);
        for (const id of ids.split(',')) styles.set(id, { ...styles.get(id), ...style });
      },
    ],
    builder.directionReader(),
    [GROUP_WITH_ID, ([id = '', title = ''], line) => openGroup(id, title, line)],
    [GROUP_WITH_TITLE, ([title = ''], line) => openGroup(idOfTitle(title), title, line)],
    [ANY_LINE, ([text = '']) => parseEdgeLine(text, builder, classNames)],
  ];
  readLines(body, readers, builder.scopes);

  const graph = builder.finish();
  for (const node of graph.nodes) {
    node.style = { ...classDefs.get(classNames.get(node.id) ?? ''), ...styles.get(node.id) };
  }
  return graph;
}

/**
 * Creates the id of a group from its title. Punctuation marks stay in the id. Without them, the group "C++" would have
 * the id of a node C and take its links.
 */
function idOfTitle(title: string): string {
  return title.replace(/\s/g, '_').replaceAll('"', '');
}

type WrittenNode = NonNullable<ReturnType<typeof consumeNode>>;

/** Reads nodes that are joined by "&" and by links. It changes the graph only if it understands the whole line. */
function parseEdgeLine(text: string, builder: GraphBuilder, classNames: Map<string, string>): boolean {
  if (text === 'end' || text === 'subgraph') return false;
  const steps: { look?: EdgeLook; nodes: WrittenNode[] }[] = [{ nodes: [] }];
  for (let rest = text; ;) {
    const node = consumeNode(rest);
    if (!node) return false;
    steps.at(-1)?.nodes.push(node);
    if (!node.rest) break;
    const link = readLink(node.rest);
    if (link) steps.push({ look: link.look, nodes: [] });
    else if (!node.rest.startsWith('&')) return false;
    rest = link?.rest ?? node.rest.slice(1).trimStart();
  }
  // A line with only the name of another group would move that group into the open group, which is not supported.
  if (builder.innermost && builder.group(text) && builder.group(text) !== builder.innermost) return false;

  let previous: Reference[] = [];
  for (const { look, nodes } of steps) {
    const references = nodes.map(({ id, shaped, className }) => {
      const node = builder.name(id);
      if (className) classNames.set(id, className);
      if (shaped) builder.describe(node, shaped.label, shaped.shape);
      return shaped ? node : id;
    });
    if (look) builder.link(previous, references, look);
    previous = references;
  }
  return true;
}

function consumeNode(text: string) {
  const id = NODE_ID.exec(text)?.[0];
  if (!id) return undefined;
  const shaped = readShape(text.slice(id.length));
  const rest = shaped?.rest ?? text.slice(id.length);
  const [suffix = '', className] = CLASS_SUFFIX.exec(rest) ?? [];
  return { id, shaped, className, rest: rest.slice(suffix.length).trimStart() };
}

function readShape(text: string) {
  for (const { shape, open, close } of WRITTEN_SHAPES) {
    if (!text.startsWith(open)) continue;
    const inside = text.slice(open.length);
    const quoted = /^\s?"[^"]*"\s?/.exec(inside)?.[0];
    const isQuoted = quoted !== undefined && inside.startsWith(close, quoted.length);
    const end = isQuoted ? quoted.length : inside.indexOf(close);
    const label = inside.slice(0, end);
    // `[/a] --> b[c/]` is two nodes, and not one node of the shape `[/ /]`. The brackets inside "a] --> b[c" show this.
    const bracket = close.slice(-1);
    const hasRunOn = label.includes(bracket) || label.includes(OPENING_BRACKETS[bracket] ?? bracket);
    if (end < 1 || (hasRunOn && !isQuoted)) continue;
    return { shape, label: normalizeBrTags(label), rest: inside.slice(end + close.length) };
  }
  return undefined;
}

function readLink(text: string): { look: EdgeLook; rest: string } | undefined {
  const plain = LINK.exec(text);
  const match = plain ?? LINK_AROUND_TEXT.exec(text);
  if (!match) return undefined;
  const [operator = '', label = ''] = plain ? [match[2], match[3]] : [match[3], match[2]];
  return {
    look: {
      label: normalizeBrTags(label),
      style: operator.includes('.') ? 'dotted' : operator.includes('=') ? 'thick' : 'solid',
      hasArrowStart: match[1] === '<',
      hasArrowEnd: operator.endsWith('>'),
    },
    rest: text.slice(match[0].length),
  };
}
