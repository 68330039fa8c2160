/*
 * Turns the lines of a class diagram into a list of classes and a list of relationships. A table
 * of readers pairs line patterns with handlers, and the handlers fill one map and one array from
 * which the result is built. A class comes into being when a handler first asks for its id, so
 * declarations, member lines and relationships can name it in any order. The opening brace of a
 * class pushes a scope, whose own reader passes the lines of the body to the member parser.
 */
import { checkSize } from '../text/limits.ts';
import {
  ANY_LINE,
  type LineReader,
  type Line,
  getOrCreate,
  NAME,
  normalizeBrTags,
  readLines,
  type Scope,
  skip,
  SKIPPED_LOOKS,
  whole,
} from '../text/lines.ts';

export interface ClassMember {
  visibility: string;
  /** For a method, this includes the parameters in parentheses. */
  name: string;
  type: string;
  isStatic: boolean;
  isAbstract: boolean;
  isMethod: boolean;
}

export interface ClassNode {
  id: string;
  label: string;
  annotation?: string;
  members: ClassMember[];
}

export type RelationshipType =
  | 'inheritance'
  | 'realization'
  | 'composition'
  | 'aggregation'
  | 'association'
  | 'dependency';

export interface ClassRelationship {
  source: ClassNode;
  target: ClassNode;
  type: RelationshipType;
  /**
   * Absent for a plain `--`, which has no marker at either end.
   */
  markerAt?: 'from' | 'to';
  label: string;
  fromCardinality: string;
  toCardinality: string;
}

export interface ClassDiagram {
  kind: 'class';
  classes: ClassNode[];
  relationships: ClassRelationship[];
}

/**
 * The two arrows of each relationship type. In `A <|-- B`, the marker is at the first class. In `A --|> B`, it is at
 * the second class.
 */
const ARROWS: [type: RelationshipType, from: string, to: string][] = [
  ['inheritance', '<|--', '--|>'],
  ['realization', '<|..', '..|>'],
  ['composition', '*--', '--*'],
  ['aggregation', 'o--', '--o'],
  ['association', '<--', '-->'],
  ['dependency', '<..', '..>'],
];

const DECLARATION = whole`class (${NAME})(?: ?~([\p{L}\p{N}_]+)~)?(?: ?(\{)(?: ?<<([^<>]+)>> ?\})?)?`;
/**
 * The arrow group takes any two to four of the arrow characters, so a match is not yet a known
 * arrow. The lookahead after the colon keeps `:::` from being read as the start of a label.
 */
const RELATIONSHIP = whole`(${NAME}) (?:"([^"]*)" )?([-.<>|*o]{2,4}) (?:"([^"]*)" )?(${NAME})(?: ?:(?!::)(.*))?`;
const MEMBER_LINE = whole`(${NAME}) ?:(?!::)(.+)`;
const NAMESPACE = whole`namespace ${NAME} ?\{`;
const NOTE = whole`note (?:for ${NAME} )?".*"`;

export function parseClassDiagram(body: Line[]): ClassDiagram {
  const classes = new Map<string, ClassNode>();
  const relationships: ClassRelationship[] = [];
  const scopes: Scope[] = [];
  const classOf = (id: string) => getOrCreate(classes, id, () => ({ id, label: id, members: [] }));

  const readers: LineReader[] = [
    [
      DECLARATION,
      ([id = '', generic, brace, annotation], line) => {
        const node = classOf(id);
        // `class Box~T~` is shown as `Box<T>`, but its id stays `Box`, which is the key in the
        // map.
        if (generic) node.label = `${id}<${generic}>`;
        // With `class Shape { <<interface>> }` the body is already closed on this line, so no
        // scope may be opened. The brace is captured in this case too, so the annotation must be
        // tested first.
        if (annotation) node.annotation = annotation;
        else if (brace)
          scopes.push({ line, closer: /^\}$/, readers: [[ANY_LINE, ([text = '']) => addMember(node, text)]] });
      },
    ],
    [
      RELATIONSHIP,
      ([from = '', fromCardinality = '', arrow = '', toCardinality = '', to = '', label = '']) => {
        const kind = parseRelationshipArrow(arrow);
        // Leaves before `classOf` runs, so an unknown arrow creates no classes.
        if (!kind) return false;
        relationships.push({
          ...kind,
          source: classOf(from),
          target: classOf(to),
          label: normalizeBrTags(label),
          fromCardinality: normalizeBrTags(fromCardinality),
          toCardinality: normalizeBrTags(toCardinality),
        });
        return true;
      },
    ],
    [MEMBER_LINE, ([id = '', text = '']) => addMember(classOf(id), text.trim())],
    [NAMESPACE, (_, line) => void scopes.push({ line, closer: /^\}$/ })],
    skip(NOTE),
    ...SKIPPED_LOOKS,
  ];
  readLines(body, readers, scopes);
  checkSize(classes.size, relationships.length);
  return { kind: 'class', classes: [...classes.values()], relationships };
}

function parseRelationshipArrow(arrow: string): Pick<ClassRelationship, 'type' | 'markerAt'> | undefined {
  if (arrow === '--') return { type: 'association' };
  // `<|--` equals the `from` arrow of its row, so the marker is at the first class; `--|>` puts it
  // at the second. An arrow in no row, such as `<-->`, gives undefined.
  const [type, from] = ARROWS.find((row) => row.includes(arrow)) ?? [];
  return type && { type, markerAt: arrow === from ? 'from' : 'to' };
}

function addMember(node: ClassNode, text: string): boolean {
  // Refuses a relationship or a single brace among the members, because it means that the closing brace of the class is
  // missing.
  if (/--|\.\.\|?>|<\|?\.\./.test(text) || text.includes('{') !== text.includes('}')) return false;
  const annotation = /^<<([^<>]+)>>$/.exec(text)?.[1];
  if (annotation) node.annotation = annotation;
  else node.members.push(parseClassMember(text));
  return true;
}

function parseClassMember(text: string): ClassMember {
  const visibility = /^[-+#~]/.exec(text)?.[0] ?? '';
  const rest = text.slice(visibility.length).trim();
  // The parameters may contain one inner level of parentheses, as in `run(call(int))`.
  const method = /^([^(:]+)(\((?:[^()]|\([^()]*\))*\))\s?([$*]*)\s?:?(.*)$/.exec(rest);
  const nameFirst = /^([^:]+):(?!:)(.*)$/.exec(rest);
  // Matches a type before a name, as in "String title". Does not match "DONE = 2", "ON, OFF" and "// why", so they stay
  // as they are.
  const typeFirst = /^(?=\S*\p{L})((?:[^\s,]|,\s?)+)(?<![,：])\s([\p{L}_$*&].*)$/u.exec(rest);
  // The method form wins over `name: type`, which wins over `type name`. If none fits, the whole
  // text becomes the name and the type is empty.
  const [written = '', type = ''] = method
    ? [method[1], method[4]]
    : nameFirst
      ? [nameFirst[1], nameFirst[2]]
      : [typeFirst?.[2] ?? rest, typeFirst?.[1]];

  // A mark can stand after the name (`count$: int`), after the parameters (`area()* double`) or,
  // for `$`, after the type (`count: int$`).
  const name = written.trim();
  // A star after a type means a pointer, not an abstract member.
  const marks = `${name.slice(-1)}${method?.[3] ?? ''}${type.endsWith('$') ? '$' : ''}`;
  return {
    visibility,
    name: name.replace(/[$*]$/, '') + (method?.[2] ?? ''),
    type: type.replace(/\$$/, '').trim(),
    isStatic: marks.includes('$'),
    isAbstract: marks.includes('*'),
    isMethod: method !== null,
  };
}
