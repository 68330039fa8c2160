/*
 * Checks that the arguments handed back to the runtime carry what was judged: an added `glob` for
 * a search, an absolute path for a file, or undefined without a change.
 */
import { expect, test } from 'vitest';
import { pinArguments, translateCall } from './tool-calls.ts';

test.each([
  ['grep', { pattern: 'x', paths: 'src' }, { glob: '!{.env}' }, { pattern: 'x', paths: 'src', glob: '!{.env}' }],
  ['grep', { pattern: 'x' }, {}, undefined],
  ['view', { path: 'a.ts' }, {}, { path: '/project/a.ts' }],
])('%s runs as it was judged: %j', (toolName, toolArgs, judged, expected) => {
  const call = translateCall({ toolName, toolArgs }, '/project');
  expect(pinArguments(toolArgs, call, { ...call.input, ...judged })).toEqual(expected);
});
