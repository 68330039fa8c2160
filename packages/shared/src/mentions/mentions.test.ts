import { expect, test } from 'vitest';
import {
  parseMentions,
  stripAllMentions,
  findMentionMatches,
  parseSkillMentions,
  removeMention,
  stripSkillMentions,
} from './index.ts';

const text = `Use [skill:My Work.v2:commit] and [skill:.agents:commit], [skill:仕事:commit], [skill:gone]
on [file:/a b/日本.md] [folder:src] [file:] with [source:linear] [source:] [source:仕事 2] [skill:要約]
[source:linear]`;

test('finds each available mention once, in its order', () => {
  expect(parseMentions(text, ['commit', '要約'], ['linear', '仕事 2'])).toEqual({
    skills: ['commit', '要約'],
    sources: ['linear', '仕事 2'],
    files: ['/a b/日本.md'],
    folders: ['src'],
  });
});

// `[skill:仕事:commit]` stays because the plugin part accepts only `\w`, space, dot and hyphen, and
// a slug cannot contain a colon. `[file:]` and `[source:]` stay because they have no content.
test('removes every mention, even of missing items, but no text that only looks like one', () => {
  expect(stripAllMentions(text)).toBe('Use and , [skill:仕事:commit], on [file:] with [source:]');
});

// The emoji takes two units, so the file mention starts at 2 and the skill inside its path at 10.
// `nope` is not available and is left out.
test('matches come in the order of the text, with their positions in UTF-16 units', () => {
  const text = '😀[file:a [skill:b] [source:nope] [source:c][skill:My Place:b]';
  expect(findMentionMatches(text, ['b'], ['c']).map(({ type, id, startIndex }) => [type, id, startIndex])).toEqual([
    ['file', 'a [skill:b', 2],
    ['skill', 'b', 10],
    ['source', 'c', 34],
    ['skill', 'b', 44],
  ]);
});

test('a path keeps the brackets of its names', () => {
  const text = '[file:app/[slug]/[id].tsx] [see] [folder:app/[...all]] and [file:a.ts] [1]';
  expect(parseMentions(text, [], [])).toMatchObject({
    files: ['app/[slug]/[id].tsx', 'a.ts'],
    folders: ['app/[...all]'],
  });
});

// The plugin spelling is removed too, while `ab` stays because the whole slug is compared.
test('all spellings of a mention are removed, and other mentions stay', () => {
  expect(removeMention('[skill:My Place:a] do\n[skill:ab] [skill:a]', 'skill', 'a')).toBe('do [skill:ab]');
});

test('the older form is not recognised inside a word', () => {
  expect(parseSkillMentions('@foo @bar. me@baz', ['bar', 'baz'])).toEqual(['bar']);
  expect(stripSkillMentions('@foo mail me@baz')).toBe('mail me@baz');
});
