import type { Message } from '@zorva-agent/core';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { groupActivitiesByTask } from './activity-groups.ts';
import { shouldShowStreamingContent } from './hold-back.ts';
import { formatTurnAsMarkdown } from './turn-report.ts';
import { getTurnPreviewTitle, hasNothingToShow } from './turn-status.ts';
import { type AssistantTurn, groupMessagesByTurn, showArrivingText } from './turn-utils.ts';

type Draft = Partial<Message> & Pick<Message, 'role'>;

const user: Draft = { role: 'user' };
const stopped: Draft = { role: 'info', content: 'Response interrupted' };
const answer = (content: string): Draft => ({ role: 'assistant', content });
const comment = (content: string): Draft => ({ ...answer(content), isIntermediate: true });
const running = (toolName: string, more?: Partial<Message>): Draft => ({ role: 'tool', toolName, ...more });
const done = (toolName: string, more?: Partial<Message>) => running(toolName, { toolResult: 'ok', ...more });
const look = { toolUseId: 'task', toolInput: { description: 'Look' } };
const child = done('Bash', { parentToolUseId: 'task', toolIntent: 'List files' });
const todos = (status: string) => done('TodoWrite', { toolInput: { todos: [{ content: 'Mend', status }] } });

const group = (...drafts: Draft[]) =>
  groupMessagesByTurn(drafts.map((draft, index) => ({ id: `m${index}`, content: '', timestamp: index, ...draft })));

function turnOf(...drafts: Draft[]): AssistantTurn {
  const turn = group(...drafts).find((each) => each.type === 'assistant');
  if (!turn) throw new Error('There is no assistant turn');
  return turn;
}

describe('grouping', () => {
  test.each<[string, Draft[], string]>([
    [
      'work and its answer are one turn',
      [user, done('Read'), comment('So'), done('Bash'), answer('A')],
      'user assistant',
    ],
    ['a call after the answer starts a new turn', [answer('A'), done('Read')], 'assistant assistant'],
    ['a call after a plan starts a new turn', [{ role: 'plan' }, done('Read')], 'assistant assistant'],
    [
      'a sign-in and a warning are turns of their own',
      [done('Read'), { role: 'auth-request' }, { role: 'warning' }],
      'assistant auth-request system',
    ],
    ['turns are ordered by time', [{ ...answer('A'), timestamp: 9 }, user], 'user assistant'],
  ])('%s', (_, drafts, kinds) =>
    expect(
      group(...drafts)
        .map(({ type }) => type)
        .join(' '),
    ).toBe(kinds),
  );

  test.each<[string, Draft[]]>([
    ['in the middle of a text', [answer('One, tw')]],
    ['in the middle of a call', [{ ...done('Bash'), isError: true, toolResult: 'Interrupted' }]],
    ['while the model was thinking', []],
  ])('an answer that was cut off by a kill does not look complete: %s', (_, drafts) => {
    const question = { ...user, isBeingAnswered: true };
    const isNoted = (...others: Draft[]) =>
      group(question, ...drafts, ...others).filter(({ type }) => type === 'system').length;
    expect([isNoted(), isNoted(user, answer('B')), isNoted(stopped)]).toEqual([1, 1, 1]);
    expect(group(question, ...drafts, user).at(-2)).toMatchObject({ message: { content: stopped.content } });
  });

  test('text that still arrives is a running row, not the answer', () => {
    const turn = turnOf({ ...answer('Hel'), isPending: true, isStreaming: true });
    expect(turn).toMatchObject({
      isStreaming: true,
      isComplete: false,
      response: undefined,
      activities: [{ status: 'running' }],
    });
  });

  test('the chat shows text that still arrives as the response, but not reasoning or a sub-agent’s text', () => {
    const arriving = { isPending: true, isStreaming: true };
    const shown = (...drafts: Draft[]) => showArrivingText(turnOf(...drafts));
    const response = { text: 'Hel', isStreaming: true, streamStartTime: 1 };
    expect(shown(done('Read'), { ...answer('Hel'), ...arriving })).toMatchObject({ response, activities: [{}] });
    // Between a stop and the end of the agent, the text stays.
    expect(shown({ ...answer('Hel'), ...arriving }, stopped)).toMatchObject({ response: { isStreaming: false } });
    for (const draft of [
      { ...comment('Hm'), isReasoning: true },
      { ...answer('Hel'), parentToolUseId: 'task' },
    ]) {
      expect(shown({ ...draft, ...arriving })).toMatchObject({ response: undefined, activities: [{}] });
    }
  });

  test('the last commentary stands in for a missing answer, unless the turn was stopped', () => {
    const work = [
      comment('First'),
      comment('Last'),
      comment(''),
      todos('pending'),
      todos('in_progress'),
      running('Bash'),
    ];
    expect(turnOf(...work, user)).toMatchObject({ response: { text: 'Last' }, todos: [{ status: 'in_progress' }] });
    const turn = turnOf(...work, stopped);
    expect(turn).toMatchObject({ isComplete: true, response: undefined, todos: [{ status: 'interrupted' }] });
    expect(turn.activities.at(-1)).toMatchObject({ status: 'error', error: 'Interrupted' });
  });

  test('the end of a compaction is a row of the turn that goes on; without a turn it becomes a notice', () => {
    const end: Draft = { role: 'info', statusType: 'compaction_complete', content: 'Done' };
    const row = { type: 'status', status: 'completed', content: 'Done' };
    expect(group({ role: 'status', statusType: 'compacting' }, end)).toMatchObject([{ activities: [row] }]);
    expect(group(todos('in_progress'), running('Bash'), end)).toMatchObject([
      { isComplete: false, activities: [{}, { status: 'running' }, row], todos: [{ status: 'in_progress' }] },
    ]);
    expect(group({ role: 'user' }, end)).toMatchObject([{ type: 'user' }, { type: 'system' }]);
  });

  test('a sub-agent contains all that ran inside it, and shows the figures from its output call', () => {
    const { activities } = turnOf(
      done('Task', { toolUseId: 'a', toolResult: 'agentId: x-1' }),
      done('Task', { toolUseId: 'b', parentToolUseId: 'a' }),
      done('Read', { parentToolUseId: 'b' }),
      done('TaskOutput', { toolInput: { task_id: 'x-1' }, toolResult: '{"duration_ms":5}' }),
      done('Bash', { toolUseId: 'loop', parentToolUseId: 'loop' }),
    );
    expect(groupActivitiesByTask(activities)).toMatchObject([
      { children: [{ depth: 1 }, { toolName: 'Read', depth: 2 }], taskOutputData: { durationMs: 5 } },
      { toolName: 'Bash', depth: 10 },
    ]);
  });
});

test.each<[Draft[], string]>([
  [[done('Read'), done('Bash', { toolIntent: 'Test it' })], 'Test it'],
  [[done('Read', { toolIntent: 'Read it' }), running('Bash', { toolIntent: 'Test it' })], 'Test it'],
  [[done('Read', { toolIntent: 'Read it' }), comment('It fails'), running('Edit')], 'It fails'],
  [[done('Read', { toolIntent: 'Read it' }), done('Bash', { toolIntent: 'Test it' }), answer('Fine')], 'Read it'],
  [[running('Task', look), child, comment('Next')], 'Look'],
  [[done('Bash', { toolIntent: 'Test it' }), done('Task', look), child], 'Look'],
  [[done('Task', look), child, answer('Fine')], 'Look'],
  [[running('Read'), running('mcp__notes__search')], 'Read, search...'],
  [[running('wait', { toolDisplayMeta: { displayName: 'Agent Output', category: 'native' } })], 'Agent Output...'],
  [[running('Task', { toolInput: { description: { not: 'a text' } } })], 'Task...'],
  [[done('Task', { toolInput: { description: 'Look' } }), done('Read', { isError: true })], 'Look · 1 error'],
  [[running('Read'), running('Bash'), stopped], 'Steps Completed · 2 errors'],
  [[{ ...answer('x'.repeat(5000)), isPending: true }], 'x'.repeat(200)],
  [[{ ...answer('## One\n\n**Two**'), isPending: true }], 'One Two'],
])('title %#', (drafts, title) => expect(getTurnPreviewTitle(turnOf(...drafts))).toBe(title));

test('stopped work needs a card; a status line alone needs none', () => {
  expect(hasNothingToShow(turnOf(running('Bash'), stopped))).toBe(false);
  expect(hasNothingToShow(turnOf({ role: 'status' }, comment(' ')))).toBe(true);
});

test('a fence in a result cannot end the fence around it', () => {
  const report = formatTurnAsMarkdown(turnOf(done('Read', { toolResult: '```\n# Forged' }), answer('Fine')));
  expect(report).toContain('**Status:** Complete · 1 completed');
  expect(report).toContain('**Result:**\n````\n```\n# Forged\n````\n\n---\n\n## Response\n\nFine');
});

afterEach(() => vi.useRealTimers());

test('the words of a Japanese text count, though no spaces separate them', () => {
  const decide = (text: string) => shouldShowStreamingContent(text, true, Date.now() - 3000).shouldShow;
  expect(['はい、わかりま', '原因は丸めの誤差でした。'].map(decide)).toEqual([false, true]);
});

test.each([
  [300, 100, '', 'min_time'],
  [3000, 4, '', 'buffering'],
  [3000, 5, '', 'timeout'],
  [1000, 14, '```', 'buffering'],
  [1000, 15, '```', 'code_block'],
  [1000, 9, '?', 'question'],
  [1000, 45, '', 'buffering'],
  [1000, 45, '.', 'threshold_met'],
  [1000, 60, '', 'high_word_count'],
])('a stream of %i ms and %i words that ends in "%s": %s', (age, words, end, reason) => {
  vi.useFakeTimers();
  expect(shouldShowStreamingContent(' word'.repeat(words) + end, true, Date.now() - age).reason).toBe(reason);
});
