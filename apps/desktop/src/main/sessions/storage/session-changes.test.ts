/*
 * Checks edits against the session's file, read back after a flush, and not against the messages
 * in memory.
 */
import { expect, test } from 'vitest';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import { loadStored, TestWorkspace } from '../session/test-session.ts';
import { flushSession } from './persistence.ts';
import { updateMessageContent } from './session-changes.ts';

test('an edited message is stored without an event, but only in a loaded conversation', async () => {
  const workspace = new TestWorkspace();
  const session = await workspace.addSession('one');
  const edit = async (messageId: string) => {
    updateMessageContent(session, messageId, 'Edited');
    // The edit only queues a save, so without this flush the file could be read before it is
    // written.
    await flushSession(session);
    return loadStored(session)?.messages.map(({ content }) => content);
  };

  // Until the conversation is loaded, the id is not found in memory, so nothing is changed.
  expect(await edit('message-2')).toEqual(['Fix the build', 'Fixed']);
  await ensureMessagesLoaded(session);
  expect(await edit('message-9')).toEqual(['Fix the build', 'Fixed']);
  expect(await edit('message-2')).toEqual(['Fix the build', 'Edited']);
  expect(workspace.events).toEqual([]);
});
