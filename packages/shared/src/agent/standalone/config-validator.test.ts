/*
 * Pins down how the validator picks a check by path, which findings make a file invalid, and how
 * they are worded. The tables go through validateContent and isZorvaAgentConfig, and the last test
 * covers formatErrors. One validator serves them all, as it holds no state.
 */
import { expect, test } from 'vitest';
import { ConfigValidator } from './config-validator.ts';

const validator = new ConfigValidator();

test.each([
  ['a.json', '{"a": 1}', { valid: true }],
  ['a.JSON', '{\n  "a": 1,\n  b', { valid: false, errors: [expect.stringMatching(/ \(line 3, column 3\)$/)] }],
  ['a.toml', '# note\r\n[[bin]]\r\n\r\nname = "a"', { valid: true }],
  [
    'a.toml',
    '[open\nlist = [\n  1,\n]',
    {
      valid: false,
      warnings: ['Line 1: Possibly malformed section header: [open', "Line 3: Missing '=' in key-value pair: 1,"],
    },
  ],
  ['a.yaml', 'a:\r\n  b: 1\r\nc:\r\n\r\nd:', { valid: true }],
  [
    'a.yml',
    'a:\nb:\n\tc: 1',
    {
      valid: true,
      warnings: [
        "Line 1: Mapping key 'a:' has no nested content",
        'Line 3: Uses tab indentation (YAML prefers spaces)',
      ],
    },
  ],
  ['a.txt', '{', { valid: true }],
])('%s with %j', (path, content, result) => expect(validator.validateContent(path, content)).toEqual(result));

test.each([
  ['/home/ann/.zorva-agent/config.json', true],
  ['C:\\Users\\Ann\\.zorva-agent\\workspaces\\w\\sources\\shop\\config.json', true],
  ['/home/ann/.zorva-agent/workspaces/w/sessions/s/theme.json', false],
  ['/home/ann/project/config.json', false],
])("%s is the application's own: %s", (path, isOwn) => expect(validator.isZorvaAgentConfig(path)).toBe(isOwn));

test('a report contains only groups with entries', () => {
  expect(validator.formatErrors({ valid: true }, 'a.yml')).toBe('');
  expect(validator.formatErrors({ valid: true, warnings: ['odd'] })).toBe('Warnings:\n  - odd');
  expect(validator.formatErrors({ valid: false, errors: ['bad'] }, 'a.json')).toBe(
    'Validation issues in a.json:\nErrors:\n  - bad',
  );
});
