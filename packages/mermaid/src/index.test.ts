/*
 * Renders whole diagrams and checks the resulting SVG string, first for text that looks like
 * markup and then for formatting tags inside labels.
 */
import { expect, test } from 'vitest';
import { renderMermaidSvg } from './index.ts';

/**
 * Contains a closing tag, single quotes and an entity that is already escaped.
 */
const ATTACK = `</text><script x='1' onload=alert(1)>&amp;`;

test.each([
  `graph TD\nsubgraph "${ATTACK}"\na["${ATTACK}"] -->|" onload="x| b\nend\nstyle a fill:red" onload="x,stroke:url(#a)`,
  `stateDiagram\na --> b : ${ATTACK}`,
  `sequenceDiagram\nactor a as ${ATTACK}\nalt ${ATTACK}\na->>b: " onload="x\nelse ${ATTACK}\nNote over a: ${ATTACK}\nend`,
  `classDiagram\nA : ${ATTACK}\nA "${ATTACK}" --> B : " onload="x`,
  `erDiagram\nA ||--|| B : ${ATTACK}\nA {\n<script> <b> "${ATTACK}"\n}`,
])('a text cannot add markup, and the SVG refers to nothing outside itself (%#)', (text) => {
  const svg = renderMermaidSvg(text);
  expect(svg).toContain('&#60;script');
  // The space before `id=` lets `data-id=` pass. `NaN` and `undefined` would reveal a failed
  // calculation or a missing value.
  expect(svg).not.toMatch(/<script|<style|onload="|url\(| id=|NaN|undefined/);
});

test('a formatting tag ends at its first closing tag or at the end of the line', () => {
  const svg = renderMermaidSvg('graph TD\na[<b>one<i>two</b>three<br>four<sub>2</sub>]');
  // Positions are removed first, so the expected text does not depend on font metrics.
  expect(svg.replace(/ [xy]="[^"]*"/g, '')).toContain(
    '<tspan><tspan font-weight="bold">one</tspan><tspan font-weight="bold" font-style="italic">two</tspan>' +
      '<tspan font-style="italic">three</tspan></tspan><tspan>four2</tspan>',
  );
});

// `<B>` occurs in both messages: it stays text after "Promise", but makes "bold" bold.
test('a type parameter is not a formatting tag', () => {
  const svg = renderMermaidSvg('sequenceDiagram\na->>b: Promise<B> of List<U>\nb->>a: very<B>bold</B>');
  expect(svg).toContain('>Promise&#60;B&#62; of List&#60;U&#62;</tspan>');
  expect(svg).toContain('very<tspan font-weight="bold">bold</tspan>');
});
