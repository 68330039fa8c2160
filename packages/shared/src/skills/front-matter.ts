import { parse } from 'yaml';
import { stripBom } from '../utils/index.ts';

export interface FrontMatterText {
  /** What the YAML says; an empty record when there is none. */
  data: unknown;
  /** The text after the closing line. */
  body: string;
}

/** Splits a text that may begin with YAML between two "---" lines. Fails when that cannot be read. */
export function splitFrontMatter(text: string): FrontMatterText {
  const lines = stripBom(text).split('\n');
  const isFence = (line: string) => line.trimEnd() === '---';
  if (!isFence(lines[0] ?? '')) return { data: {}, body: text };
  const end = lines.findIndex((line, index) => index > 0 && isFence(line));
  if (end === -1) throw new Error('There is no closing "---" line');
  // An empty line in place of the opening one: errors name the line of the whole text.
  const yaml = ['', ...lines.slice(1, end), ''].join('\n');
  // At a lower level, doubts go to the console.
  return { data: parse(yaml, { logLevel: 'error' }) ?? {}, body: lines.slice(end + 1).join('\n') };
}
