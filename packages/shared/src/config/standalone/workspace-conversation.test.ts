import { expect, test } from 'vitest';
import { getWorkspaceDataPath } from '../workspace-data.ts';
import {
  clearWorkspaceConversation,
  loadWorkspaceConversation,
  loadWorkspacePlan,
  saveWorkspaceConversation,
  saveWorkspacePlan,
} from './workspace-conversation.ts';

test('a conversation is saved even if a tool input cannot be written as JSON', () => {
  const toolInput: Record<string, unknown> = { path: 'a' };
  toolInput.self = toolInput;
  const message = { id: '1', type: 'tool', content: 'done' } as const;
  saveWorkspaceConversation('id', [message, { ...message, toolInput }], null);
  expect(loadWorkspaceConversation('id')).toMatchObject({
    messages: [message, { ...message, toolInput: { error: '[non-serializable input]' } }],
  });

  saveWorkspacePlan('id', { steps: [] });
  clearWorkspaceConversation('id');
  expect([loadWorkspaceConversation('id'), loadWorkspacePlan('id')]).toEqual([{}, null]);
});

test('an id cannot lead out of the folder', () => {
  expect(() => getWorkspaceDataPath('../..')).toThrow('Not a workspace id');
});
