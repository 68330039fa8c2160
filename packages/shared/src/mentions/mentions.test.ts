import { expect, test } from 'vitest';
import { parseMentions, stripAllMentions } from './index.ts';

const text = `Use [skill:My Work.v2:commit] and [skill:.agents:commit], [skill:仕事:commit], [skill:gone]
on [file:/a b/日本.md] [folder:src] [file:] with [source:linear] [source:git hub]
[source:linear]`;

test('finds each available mention once, in its order', () => {
  expect(parseMentions(text, ['commit'], ['linear', 'git'])).toEqual({
    skills: ['commit'],
    sources: ['linear'],
    files: ['/a b/日本.md'],
    folders: ['src'],
  });
});

test('removes every mention, also of what is not there, and nothing that only looks like one', () => {
  expect(stripAllMentions(text)).toBe('Use and , [skill:仕事:commit], on [file:] with [source:git hub]');
});
