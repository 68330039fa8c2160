/*
 * Checks the names that are built from source slugs: each slug must lead to a distinct server
 * name, and tool names built from it must lead back to the same slug. Permission rules are covered
 * too, as they may hold either form.
 */
import { expect, test } from 'vitest';
import { findToolSource, toApiToolName, toServerName, withServerNames } from './tool-names.ts';

/**
 * Unconverted, "a__b" would clash with "a", because `mcp__a__b__get` also starts with `mcp__a__`.
 */
const slugs = ['仕事', '資料', '顧客 CRM', '顧客-CRM', 'a__b', 'a', 'my_notes', 'Linear-2', 'v1.2', 'session', 'ide'];

test('a valid and free slug is used as the name, any other gets a unique name, and both lead back to the source', () => {
  const names = slugs.map(toServerName);
  expect(names.filter((name) => slugs.includes(name))).toEqual(['a', 'my_notes', 'Linear-2']);
  expect(new Set(names).size).toBe(slugs.length);
  expect(names.filter((name) => !/^(?!.*__)[\w-]{1,30}$/.test(name))).toEqual([]);
  for (const slug of slugs) {
    const name = toServerName(slug);
    for (const tool of [`mcp__${name}__get__all`, `mcp__api-bridge__${toApiToolName(slug)}`]) {
      expect(findToolSource(tool, slugs)).toBe(slug);
    }
  }
  expect(['mcp__b__get', 'mcp__a', 'Bash'].map((name) => findToolSource(name, slugs))).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

test('a rule may contain the slug instead of the name', () => {
  expect(withServerNames('^mcp__仕事__(list|get)|mcp__a__b')).toBe(
    `^mcp__${toServerName('仕事')}__(list|get)|mcp__a__b`,
  );
  // A parenthesis cannot be part of a slug here, so the pattern stays as it is.
  expect(withServerNames('mcp__(?:a|b)__x')).toBe('mcp__(?:a|b)__x');
  // "session" is one of the application's own servers, so its name does not change.
  expect(withServerNames('mcp__session__call_llm')).toBe('mcp__session__call_llm');
});
