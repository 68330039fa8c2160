/*
 * Checks how a session gets its title: first from the text of the first message, then from the
 * agent's answer. The first group calls pure text functions. The second works on a stored session
 * named "Old", with test agents whose answers are set per test, and compares the events sent and
 * the name saved. Several answers change the session while the title is being requested, which
 * exercises the check between the answer and the renaming.
 */
import { writeFileSync } from 'node:fs';
import type { ContentBadge } from '@zorva-agent/core';
import { formatSessionFile, getSessionFilePath, getSessionPath } from '@zorva-agent/shared/sessions';
import { beforeEach, describe, expect, test } from 'vitest';
import { ensureMessagesLoaded } from '../conversation/loading.ts';
import type { ManagedSession } from '../session/managed-session.ts';
import { RunningTurn } from '../session/running-turn.ts';
import { conversation, loadStored, TestAgent, TestWorkspace } from '../session/test-session.ts';
import { keepChangesInSaves } from '../storage/changes-by-others.ts';
import { changeStored } from '../storage/session-changes.ts';
import { generateTitle, refreshTitle, sanitizeForTitle, titleFromMessage, titleNewSession } from './titles.ts';

describe('the title from the first message', () => {
  test.each([
    ['[skill:my_skill] hello', 'hello'],
    ['[skill:My Workspace:my-skill] hello', 'hello'],
    ['use [skill:commit] and [source:github]  to\n\tfix [file:/a b/c.txt]', 'use and to fix'],
    ['[folder:/a/b] [see this] [1, 2] [a](https://a.test) []', '[see this] [1, 2] [a](https://a.test) []'],
    ['<edit_request>\nold <b>\n</edit_request> <b>bold</b> <br/> 修復 <3', 'bold 修復 <3'],
    ['[source:github]', ''],
  ])('%j without tags and mentions', (text, title) => expect(sanitizeForTitle(text)).toBe(title));

  test('contains the labels that the user saw in place of mentions, and has at most 50 characters', () => {
    const badge = (rawText: string, label: string): ContentBadge => ({
      type: 'skill',
      rawText,
      label,
      start: 0,
      end: 1,
    });
    // Only the first badge has an effect: the second is filtered out for its empty rawText, and
    // the text of the third does not occur in the message. The label ends in $' because a plain
    // replacement string would expand that to the text after the match; the replacer function
    // inserts it literally.
    const badges = [badge('[skill:ws:commit]', "Commit $'"), badge('', 'Nothing'), badge('[source:gone]', 'Gone')];
    expect(titleFromMessage('[skill:ws:commit] the tests', badges)).toBe("Commit $' the tests");
    // The label also replaces the two line breaks, so without the added space the title would read
    // "Add SkillTranslate".
    const block = '<edit_request>x</edit_request>\n\n';
    const context: ContentBadge = { ...badge(block, 'Add Skill'), type: 'context' };
    expect(titleFromMessage(`${block}Translate`, [context])).toBe('Add Skill Translate');
    expect(titleFromMessage('x'.repeat(50))).toBe('x'.repeat(50));
    // The emoji takes two UTF-16 units, so the text has length 51 and the limit of 50 falls inside
    // the pair. The cut drops the whole emoji instead of leaving half of it.
    expect(titleFromMessage(`${'x'.repeat(49)}😀`)).toBe(`${'x'.repeat(49)}…`);
  });

  test('is found quickly in a long text with many open tags', () => {
    // Rescanning the rest of the text from each "<" would take about 45 billion steps, far beyond
    // the test's time limit.
    expect(titleFromMessage('<'.repeat(300_000))).toBe(`${'<'.repeat(50)}…`);
  });
});

describe('the title from the agent', () => {
  let workspace: TestWorkspace;
  let session: ManagedSession;
  beforeEach(async () => {
    workspace = new TestWorkspace();
    // The connection lets refreshTitle pass its check for an agent or a connection although
    // session.agent is not set yet.
    session = await workspace.addSession('one', { name: 'Old', llmConnection: 'mine' });
  });

  const answering = (answer: TestAgent['runMiniCompletion']) => {
    const agent = new TestAgent(session);
    agent.runMiniCompletion = answer;
    // Both ways of asking get the same answer, so the tests do not depend on which one the agent
    // uses. Here null becomes empty text, because the result holds a string.
    agent.queryLlm = async ({ prompt }) => ({ text: (await answer(prompt)) ?? '' });
    return agent;
  };
  // A test that passes this and still gets a generated title proves that the session's own agent
  // was asked.
  const noAgent = () => Promise.reject(new Error('No such connection'));

  test('replaces the title from the first message as soon as the turn has created the agent', async () => {
    await ensureMessagesLoaded(session);
    const [message] = session.messages;
    if (!message) throw new Error('No message');
    await titleNewSession(session, message, noAgent);
    // The session is still called "Old", so titleNewSession returns before it changes anything.
    expect(workspace.events).toEqual([]);

    session.name = undefined;
    const agent = answering(async (prompt) => (prompt.includes('Fix the build') ? 'Repair' : null));
    // The agent appears while generateTitle is checking for it every 100 ms, at most ten times.
    setTimeout(() => (session.agent = agent), 150);
    await titleNewSession(session, message, noAgent);
    // titleNewSession does not wait for generateTitle, so the first title is already stored here
    // and the second has to be polled for.
    expect(loadStored(session)?.name).toBe('Fix the build');
    await expect.poll(() => workspace.events).toHaveLength(2);
    expect(workspace.events).toMatchObject([{ title: 'Fix the build' }, { type: 'title_generated', title: 'Repair' }]);
    expect(loadStored(session)).toMatchObject({ name: 'Repair', messages: conversation });
    // askAgent disposes only an agent that it created itself.
    expect(agent.isDisposed).toBe(false);
  });

  test('can be renewed from the latest messages, by an agent that is created for this', async () => {
    // The pattern requires the user's message to come before the answer in the prompt; [^]* also
    // spans line breaks.
    const agent = answering(async (prompt) => (/Fix the build[^]*Fixed/.test(prompt) ? 'Build again' : null));
    expect(await refreshTitle(session, async () => agent)).toEqual({
      success: true,
      title: 'Build again',
    });
    expect(agent.isDisposed).toBe(true);
    // The arrays must have equal length, so this also shows that success sends no isRegenerating:
    // false; title_generated takes its place.
    expect(workspace.events).toMatchObject([
      { type: 'async_operation', isOngoing: true },
      { type: 'title_regenerating', isRegenerating: true },
      { type: 'title_generated', title: 'Build again' },
      { type: 'async_operation', isOngoing: false },
    ]);
  });

  // The cases fail at different points: creating the agent, where askAgent puts its own message
  // over the cause, an answer without a title, and a request that rejects, whose message is passed
  // on.
  test.each([
    ['Failed to create agent for title generation', noAgent],
    ['Failed to generate title', async () => answering(async () => null)],
    ['Quota exceeded', async () => answering(() => Promise.reject(new Error('Quota exceeded')))],
  ])('stays as it is: %s', async (error, createAgent) => {
    expect(await refreshTitle(session, createAgent)).toEqual({ success: false, error });
    expect(session.name).toBe('Old');
    expect(workspace.events.slice(-2)).toMatchObject([
      { type: 'title_regenerating', isRegenerating: false },
      { type: 'async_operation', isOngoing: false },
    ]);
  });

  test('does not replace a name that the user has chosen in the meantime', async () => {
    const answer = async () => {
      session.name = 'Mine';
      return 'Generated';
    };
    session.agent = answering(answer);
    await generateTitle(session, 'Fix the build', noAgent);
    expect(session.name).toBe('Mine');

    // Without this reset refreshTitle would start from "Mine", find the name unchanged after the
    // answer and accept "Generated".
    session.name = 'Old';
    expect(await refreshTitle(session, noAgent)).toEqual({ success: true });
    expect(session.name).toBe('Mine');
    expect(workspace.events).toContainEqual(expect.objectContaining({ isRegenerating: false }));
    expect(workspace.events).not.toContainEqual(expect.objectContaining({ type: 'title_generated' }));
  });

  test('does not replace a name that another instance has given to the session during the turn', async () => {
    keepChangesInSaves(workspace.registry);
    await changeStored(session, {});
    session.turn = new RunningTurn(session.id, { messageId: 'message-1', text: 'Fix the build' });
    session.agent = answering(async () => {
      const stored = loadStored(session);
      if (!stored) throw new Error('There is no session');
      const folder = getSessionPath(session.workspace.rootPath, session.id);
      const content = formatSessionFile({ ...stored, name: 'From elsewhere' }, folder);
      // Writes past the session object, so session.name is still "Old" when the answer returns.
      // Only the save in isStillNamed brings in the other name, which then differs from the
      // remembered one.
      writeFileSync(getSessionFilePath(session.workspace.rootPath, session.id), content);
      return 'Generated';
    });
    await generateTitle(session, 'Fix the build', noAgent);
    expect([session.name, loadStored(session)?.name]).toEqual(['From elsewhere', 'From elsewhere']);
  });

  test('needs a message and an agent', async () => {
    const empty = await workspace.addSession('empty', { messages: [] });
    const unconnected = await workspace.addSession('unconnected');
    expect(await refreshTitle(empty, noAgent)).toMatchObject({
      error: 'No user messages to generate title from',
    });
    expect(await refreshTitle(unconnected, noAgent)).toMatchObject({ error: 'No agent available' });
    // Both checks come before showAsyncOperation, so not even the start of an operation is
    // announced.
    expect(workspace.events).toEqual([]);
  });

  test('is ignored when the session was deleted in the meantime', async () => {
    session.agent = answering(async () => {
      // This happens after generateTitle has checked isDeleted, so the late title must be dropped
      // by the steps that follow the answer.
      workspace.registry.remove(session.id);
      return 'Too late';
    });
    await generateTitle(session, 'Fix the build', noAgent);
    expect(workspace.events).toEqual([]);
  });
});
