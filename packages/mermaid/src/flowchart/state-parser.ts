/*
 * Reads the lines of a state diagram into the same kind of graph that a flowchart gives, so one
 * renderer draws both. The readers pass states, transitions and composite states to a shared
 * builder, which settles at the end which names mean groups.
 */
import {
  ANY_LINE,
  type LineReader,
  type Line,
  normalizeBrTags,
  readLines,
  skip,
  SKIPPED_STYLES,
  whole,
} from '../text/lines.ts';
import { GraphBuilder, type MermaidGraph, type Reference } from './graph.ts';
import { ID } from './parser.ts';

const END = String.raw`\[\*\]|${ID}`;
const COMPOSITE = whole`state (?:"([^"]+)" as )?(${ID}) ?\{`;
const ALIAS = whole`state "([^"]+)" as (${ID})`;
/**
 * The lookahead keeps `a --> b:::x` from being read as a transition with the label "::x".
 */
const TRANSITION = whole`(${END}) ?--> ?(${END})(?: ?:(?!::)(.+))?`;
const DESCRIPTION = whole`(${ID}) ?:(?!::)(.+)`;
const SKIPPED = whole`--|state ${ID} ?<<(?:choice|fork|join)>>|[nN]ote (?:(?:left|right) of ${ID} ?:.*|".*" as ${ID})`;
const LONG_NOTE = whole`[nN]ote (?:left|right) of ${ID}`;

export function parseStateDiagram(body: Line[]): MermaidGraph {
  const builder = new GraphBuilder('rounded');
  let markers = 0;

  function endpoint(name: string, shape: 'state-start' | 'state-end'): Reference {
    // Returns the name and not the node, because a later line can still declare a composite state
    // with this name. `finish` then links to the group.
    if (name !== '[*]') return builder.name(name).id;
    // Each "[*]" becomes a separate node, with an id that no state can have.
    const marker = builder.name(`${name}${++markers}`);
    builder.describe(marker, '', shape);
    return marker;
  }

  function describe(id: string, text: string): void {
    const state = builder.name(id);
    const label = normalizeBrTags(text);
    // The first text replaces the id as label, and later ones add lines: `s : one` and `s : two`
    // give "one" above "two".
    if (!builder.describe(state, label, 'rounded')) state.label += `\n${label}`;
  }

  const readers: LineReader[] = [
    builder.directionReader(builder),
    [
      COMPOSITE,
      ([title = '', id = ''], line) => {
        // A composite state that is opened again continues its existing group.
        const group = builder.group(id) ?? builder.addGroup(id, id);
        if (title) group.label = normalizeBrTags(title);
        builder.open(group, line, /^\}$/);
      },
    ],
    [ALIAS, ([title = '', id = '']) => describe(id, title)],
    [
      TRANSITION,
      ([source = '', target = '', label = '']) =>
        builder.link([endpoint(source, 'state-start')], [endpoint(target, 'state-end')], {
          label: normalizeBrTags(label),
          style: 'solid',
          hasArrowStart: false,
          hasArrowEnd: true,
        }),
    ],
    [DESCRIPTION, ([id = '', text = '']) => describe(id, text)],
    [LONG_NOTE, (_, line) => void builder.scopes.push({ line, closer: /^end\snote$/i, readers: [skip(ANY_LINE)] })],
    skip(SKIPPED),
    SKIPPED_STYLES,
  ];
  readLines(body, readers, builder.scopes);
  // A state with the id of a composite state always stands for it, even if it has a description,
  // which then goes into the group's label.
  return builder.finish(() => true);
}
