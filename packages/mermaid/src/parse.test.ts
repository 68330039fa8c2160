/*
 * Checks what `parseMermaid` accepts, what it refuses and with which message. Flowcharts and state
 * diagrams are reduced to a one-line summary, so a whole graph can be compared as a string. The
 * other kinds are compared with partial objects, where extra properties are ignored but arrays
 * must have the same length.
 */
import { expect, test } from 'vitest';
import { parseMermaid } from './parse.ts';

const text = (lines: string) => lines.replaceAll(' ¶ ', '\n');

/** Describes nodes as "group/id:shape:label" and links as "from>to:style:label". Usual values are left out. */
function summary(lines: string): string {
  const graph = parseMermaid(text(lines));
  if (graph.kind !== 'flowchart') throw new Error('No flowchart');
  // Drops `false`, empty and missing parts, so a condition such as `style !== 'solid' && style`
  // adds nothing for the usual value.
  const join = (...parts: unknown[]) => parts.filter(Boolean).join(':');
  // Only boxes have a `shape`, so a group as the end of a link is shown in braces, as in `b>{前}`.
  const name = (end: { id: string }) => ('shape' in end ? end.id : `{${end.id}}`);
  return [
    ...graph.nodes.map(({ id, label, shape, parent }) =>
      join(parent ? `${parent.label}/${id}` : id, !shape.startsWith('r') && shape, label !== id && label),
    ),
    ...graph.edges.map(({ source, target, style, label, hasArrowStart, hasArrowEnd }) =>
      join(
        name(source) + (hasArrowStart ? '<' : '') + (hasArrowEnd ? '>' : '-') + name(target),
        style !== 'solid' && style,
        label,
      ),
    ),
  ].join(' ');
}

// A box that is named in two groups belongs to the one that closes first: `a` stays in 前, and in
// the next case it goes to the inner group. The first shape and label of a box also win over later
// ones. Names such as `constructor` would find inherited members if boxes were looked up in a
// plain object.
test.each([
  ['A-->B-c; %% why', 'A B-c A>B-c'],
  [
    'A --> |yes| B -- no --> C -. maybe .-> D == sure ==> E',
    'A B C D E A>B:yes B>C:no C>D:dotted:maybe D>E:thick:sure',
  ],
  ['A-.ok.->B --- ox -- on --> C', 'A B ox C A>B:dotted:ok B-ox ox>C:on'],
  ['A & B <--> C --- D', 'A B C D A<>C B<>C C-D'],
  ['A --> B ¶ B{Sure?} ¶ B(Other)', 'A B:diamond:Sure? A>B'],
  ['A["a [b] %% c"] --> B[/x/] --> C[/y\\]', 'A:a [b] %% c B:/x/ C:trapezoid:y A>B B>C'],
  ['開始 --> constructor --> __proto__', '開始 constructor __proto__ 開始>constructor constructor>__proto__'],
  [
    'link --> title ¶ click link "x" ¶ linkStyle 0 stroke:red ¶ direction LR ¶ accDescr { ¶ a --> b ¶ }',
    'link title link>title',
  ],
  ['a --> b ¶ subgraph 前 ¶ a ¶ end ¶ subgraph 後 ¶ a --> b --> 前 ¶ end', '前/a 後/b a>b a>b b>{前}'],
  ['subgraph out ¶ a --> in ¶ subgraph in [In] ¶ a ¶ end ¶ end', 'In/a a>{in}'],
  ['subgraph "C++" ¶ C[Compiler] ¶ end ¶ a --> C', 'C++/C:Compiler a a>C'],
])('flowchart: %s', (body, expected) => expect(summary(`graph TD ¶ ${body}`)).toBe(expected));

// Each `[*]` becomes a numbered box of its own, a start or an end depending on its side of the
// arrow. A second description is added to the first on a new line.
test.each([
  ['A --> B : go ¶ B : Busy ¶ B : Very', 'A B:Busy\nVery A>B:go'],
  ['[*] --> 処理 ¶ state 処理 { ¶ a-->[*] ¶ -- ¶ }', '[*]1:state-start 処理/a 処理/[*]2:state-end [*]1>{処理} a>[*]2'],
  ['state c <<choice>> ¶ a --> c ¶ note left of a ¶ Status: done ¶ end note ¶ class a hot ¶ accTitle: x', 'a c a>c'],
])('state diagram: %s', (body, expected) => expect(summary(`stateDiagram-v2 ¶ ${body}`)).toBe(expected));

test.each([
  [
    'graph TD',
    [
      'A --x B --> C',
      'A --x|no| B --> C',
      'A--xB-->C',
      'A---oB',
      'A -. no .-xB',
      'A -->',
      'A[one --> B[two]',
      'A@{ shape: doc }',
      'A-->B; B-->C',
      'end',
      'link --o B',
      'A[]',
    ],
  ],
  ['stateDiagram', ['a --> b --> c', 'a:::hot', 'a --> b:::hot', '}']],
  ['sequenceDiagram', ['a->>b', 'a<<->>b: x', 'create participant b', 'participant a@{"type":"queue"}', 'else']],
  ['classDiagram', ['A<|--B : x', 'A..B : x', 'A <--> B', 'class A["Text"]', 'class A:::hot', 'A --> B:::hot']],
  ['erDiagram', ['A ||--o{ B', 'A oo--|| B : x', 'A["Text"] {', '"A" ||--|| B : x']],
])('%s names the first line that it does not understand', (header, lines) => {
  for (const line of lines) {
    // The empty first line and the comment count, so the tested line is number 4. The `???` after
    // it would also fail, which shows that the first bad line is reported.
    expect(() => parseMermaid(`\n${header}\n%% comment\n  ${line}\n???`)).toThrow(`Line 4 is not understood: ${line}`);
  }
});

// Titles use the index because some texts are huge. The text with `a&` has about 36,000
// characters, which is within that limit, but asks for 9001 × 9001 links. In the case with 50
// nested groups, the 50 links are within their limit too, but each one leaves 50 groups.
test.each([
  ['%% only', 'Empty mermaid diagram'],
  ['pie ¶ "a" : 1', 'Invalid mermaid header: "pie"'],
  ['graph TD; ¶ a', 'Invalid mermaid header: "graph TD;"'],
  ['sequenceDiagram ¶ autonumber', 'nothing to draw'],
  ['graph TD ¶ subgraph a ¶ b ¶ ???', 'Line 2 opens something that is never closed: subgraph a'],
  ['classDiagram ¶ class A { ¶ class B { ¶ }', 'Line 3 is not understood'],
  ['erDiagram ¶ A { ¶ A ||--|| B : x ¶ }', 'Line 3 is not understood'],
  [`graph TD ¶ ${'a&'.repeat(9000)}a --> ${'b&'.repeat(9000)}b`, 'more than 300 links'],
  [`graph TD ¶ ${Array.from({ length: 301 }, (_, index) => index).join(' ¶ ')}`, 'more than 300 boxes'],
  [
    `graph TD ¶ ${'subgraph g ¶ '.repeat(50)}a ¶ ${'end ¶ '.repeat(50)}${'a --> b ¶ '.repeat(50)}b`,
    'crosses the border',
  ],
  [`graph TD ¶ a[${'x'.repeat(50_000)}]`, 'more than 50000 characters'],
])('refused (%#)', (lines, reason) => expect(() => parseMermaid(text(lines))).toThrow(reason));

test('a composite state shows both its title and its description', () => {
  expect(parseMermaid(text('stateDiagram ¶ state "Title" as T { ¶ a --> b ¶ } ¶ T : More'))).toMatchObject({
    subgraphs: [{ label: 'Title\nMore' }],
  });
});

test('styles accept only colours and widths', () => {
  // The commas inside `rgb(1, 2, 3)` must not split the value. The `url(...)` and `var(...)`
  // values are dropped, so the colours from the class stay, while the width from the same `style`
  // line is used.
  const lines = `graph TD ¶ a:::hot ¶ classDef hot fill:rgb(1, 2, 3),color:red,stroke:#fff;
    style a fill:url(https://host/?secret),stroke-width:2px,color:var(--x)`;
  expect(parseMermaid(text(lines))).toMatchObject({
    nodes: [{ style: { fill: 'rgb(1, 2, 3)', color: 'red', stroke: '#fff', 'stroke-width': '2px' } }],
  });
});

test('the steps of a sequence stay in their blocks, and a box has its own end', () => {
  // The names are chosen to be confusing: `web-x` contains the arrow `-x`, and `option` starts
  // like the keyword `opt`. The semicolons in `#quot;` belong to the label, but the one after `b`
  // ends the statement. `activate option` adds no step of its own.
  const lines =
    'box G ¶ actor web-x as W ¶ end ¶ alt a ¶ web-x-->>+option: #quot;hi#quot; ¶ activate option ¶ else ¶ option-xweb-x: b; ¶ end';
  expect(parseMermaid(text(`SEQUENCEDIAGRAM ¶ ${lines}`))).toMatchObject({
    actors: [{ id: 'web-x', label: 'W', type: 'actor' }, { id: 'option' }],
    steps: [
      {
        type: 'alt',
        steps: [
          { label: '#quot;hi#quot;', lineStyle: 'dashed', activate: true },
          { kind: 'divider' },
          { label: 'b', arrowHead: 'filled' },
        ],
      },
    ],
  });
});

// A colon inside parentheses does not separate the type, and neither does a full-width colon. The
// `*` at the end of `char*` belongs to the type, so that method is not abstract.
test.each<[string, object]>([
  ['+name : string', { visibility: '+', name: 'name', type: 'string' }],
  ['-Map<K, V> all$', { name: 'all', type: 'Map<K, V>', isStatic: true }],
  ['+speak()* void', { name: 'speak()', type: 'void', isMethod: true, isAbstract: true }],
  ...['DONE = 2', 'ON, OFF', '// why', '名前： 文字列'].map((name): [string, object] => [name, { name, type: '' }]),
  ['char *text', { name: '*text', type: 'char' }],
  ['on(run: () => void) : char*', { name: 'on(run: () => void)', type: 'char*', isAbstract: false }],
])('class member: %s', (member, expected) => {
  expect(parseMermaid(`classDiagram\nA : ${member}`)).toMatchObject({ classes: [{ members: [expected] }] });
});

test('a plain line between classes has no arrowhead, and an attribute keeps all its keys', () => {
  expect(parseMermaid(text('classDiagram ¶ A -- B ¶ A "1" <|.. "*" B : x'))).toMatchObject({
    relationships: [
      expect.not.objectContaining({ markerAt: expect.anything() }),
      { markerAt: 'from', toCardinality: '*' },
    ],
  });
  // `B` has no block of its own but still becomes an entity because the relationship names it. The
  // key `pk` is changed to upper case.
  expect(parseMermaid(text('erDiagram ¶ A }o..|| B : "is in" ¶ A { ¶ int id pk, FK "why" ¶ }'))).toMatchObject({
    entities: [{ attributes: [{ keys: ['PK', 'FK'], comment: 'why' }] }, {}],
    relationships: [{ cardinality1: 'zero-many', cardinality2: 'one', identifying: false, label: 'is in' }],
  });
});
