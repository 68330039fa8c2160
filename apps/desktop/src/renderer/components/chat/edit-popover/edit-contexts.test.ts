/*
 * Follows an edit from its key to the agent's message: the config for a key, the prompt with its
 * badge, and the placeholder of the field.
 */
import { expect, test } from 'vitest';
import { buildEditPrompt, getEditConfig } from './edit-contexts.ts';
import { editPlaceholder } from './edit-placeholder.ts';

// The emoji takes two UTF-16 units, so `end` has to count as `length` does. Without a `context`,
// the block has no context line.
test("the badge covers the instructions of an edit request, but not the user's own words", () => {
  const { prompt, badges } = buildEditPrompt({ label: '😀', filePath: '/a' }, 'Add it');
  const head = '<edit_request>\n<label>😀</label>\n<file>/a</file>\n</edit_request>\n\n';
  expect(prompt).toBe(`${head}Add it`);
  expect(badges).toMatchObject([{ type: 'context', rawText: head, start: 0, end: head.length }]);
});

test('a small edit runs in the popover, a new source in a session of its own', () => {
  expect(getEditConfig('edit-labels', '/ws')).toMatchObject({
    context: { filePath: '/ws/labels/config.json' },
    inlineExecution: true,
    secondaryAction: { filePath: '/ws/labels/config.json' },
  });
  // The path of this row ends with a slash: it is a folder, so there is no file to open.
  expect(getEditConfig('add-skill', '/ws').secondaryAction).toBeUndefined();
  expect(editPlaceholder(getEditConfig('add-source-mcp', '/ws'))).toBe(
    'What MCP server would you like to connect?, e.g., "Connect to Linear"',
  );
  // The three dots of the default text give way to the example.
  expect(editPlaceholder({ example: 'x' })).toBe('Describe what you\'d like to change, e.g., "x"');
});
