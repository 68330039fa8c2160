import { cleanup, render, screen } from '@testing-library/react';
import type { Message } from '@zorva-agent/core';
import { afterEach, expect, test } from 'vitest';
import { toolMessageToActivity } from '../tools/activity.ts';
import { OverlayHost } from './overlay-host.tsx';
import { activityOverlay, fileOverlay } from './overlay-state.ts';

afterEach(cleanup);

const error = 'There is no such file.';
const failedCall = (toolName: string, toolInput: object) => {
  const result = { toolResult: `<tool_use_error>${error}</tool_use_error>`, toolStatus: 'error', isError: true };
  const message = { id: 'a', role: 'tool', content: '', timestamp: 1, toolName, toolInput, ...result } as Message;
  return activityOverlay(toolMessageToActivity(message), []);
};

test.each([
  ['a missing document', fileOverlay('notes.md', { error }), 'nothing'],
  ['a missing program', fileOverlay('cart.ts', { error }), 'nothing'],
  ['missing data', fileOverlay('cart.json', { error }), 'nothing'],
  ['a failed reading', failedCall('Read', { file_path: 'cart.ts' }), 'nothing'],
  ['a failed call', failedCall('mcp__shop__order', {}), 'nothing'],
  ['a document that was not written', failedCall('Write', { file_path: 'notes.md', content: 'Text' }), 'Text'],
])('%s shows its error once, and below it %s', (_, overlay, expected) => {
  render(<OverlayHost overlay={overlay} onClose={() => {}} />);
  const alert = screen.getByRole('alert');
  expect(alert.textContent).toContain(error);
  expect(alert.parentElement?.nextElementSibling?.textContent ?? 'nothing').toBe(expected);
});
