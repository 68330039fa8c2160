/*
 * Checks how `PathProcessor` expands a tilde, recognizes configuration files and compares folders.
 */
import { expect, test } from 'vitest';
import { PathProcessor } from './path-processor.ts';

/**
 * As a plain replacement string, "$&" would turn "~/a" into "/home/~/a".
 */
const paths = new PathProcessor({ homeDir: '/home/$&' });

test.each([
  ['~', '/home/$&'],
  ['~/a', '/home/$&/a'],
  ['~bob/a', '~bob/a'],
  ['$HOME/~', '$HOME/~'],
])('the tilde of %s', (path, expanded) => expect(paths.expandTilde(path)).toBe(expanded));

// The third path contains ".zorva-agent" only until ".." is resolved. `.env.d/notes` has no type,
// because only the last name counts.
test.each([
  ['~/.zorva-agent/workspaces/w/skills/tidy/SKILL.md', true, 'md'],
  ['~/.zorva-agent/preferences.json', true, 'json'],
  ['~/.zorva-agent/../theme/theme.json', false, 'json'],
  ['app/Cargo.toml', true, 'toml'],
  ['app/.env.local', true, 'env'],
  ['app/.env.d/notes', false, null],
  ['app/.envoy.YML', false, 'yaml'],
])('%s', (path, isConfig, type) => {
  expect([paths.isConfigFile(path), paths.getConfigType(path)]).toEqual([isConfig, type]);
});

test('a relative path lies in the current folder, unless it climbs out', () => {
  expect(['a/b', '../a'].map((path) => paths.isWithinDirectory(path, process.cwd()))).toEqual([true, false]);
});
