import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import type { ContentBadge } from '@zorva-agent/core';
import { MotionGlobalConfig } from 'motion/react';
import { afterEach, expect, test, vi } from 'vitest';
import { ActionCard } from '../cards/action-card.tsx';
import { TerminalOutput } from '../code/terminal-output.tsx';
import { PlatformProvider } from '../context/platform.tsx';
import { FullscreenOverlayBase } from '../overlay/fullscreen-overlay-base.tsx';
import { Chip } from '../ui/chip.tsx';
import { AttachmentTile } from './attachment-tile.tsx';
import { TurnCard, type TurnCardProps } from './turn-card.tsx';
import type { ActivityItem } from './turn-utils.ts';
import { UserMessageBubble } from './user-message-bubble.tsx';

MotionGlobalConfig.skipAnimations = true;
afterEach(cleanup);

const row = (fields: Partial<ActivityItem>): ActivityItem => ({
  id: 'a',
  type: 'tool',
  status: 'completed',
  timestamp: 1,
  depth: 0,
  ...fields,
});
const finished = { turnId: 't', isComplete: true, isStreaming: false };

test('rows are drawn whatever the model wrote as input', () => {
  const odd = { a: 1 };
  const toolInput = {
    description: odd,
    file_path: odd,
    old_string: 5,
    content: odd,
    subagent_type: odd,
    model: odd,
    skill: odd,
    changes: [null],
  };
  const names = ['Edit', 'Write', 'Read', 'Bash', 'Task', 'Skill', 'mcp__session__call_llm'];
  const { container } = render(
    <TurnCard
      {...finished}
      defaultExpanded
      activities={names.map((toolName) => row({ id: toolName, toolName, toolInput }))}
    />,
  );
  expect(screen.queryByRole('alert')).toBeNull();
  expect(screen.getAllByRole('img', { name: 'completed' })).toHaveLength(names.length);
  expect(container.textContent).not.toContain('[object');
});

test('a character that reverses the end of a name or command is written out', () => {
  const file = 'bill\u202Efdp.sh';
  const write = row({ toolName: 'Write', toolInput: { file_path: `/a/${file}`, content: 'x' } });
  const remove = row({ id: 'b', toolName: 'Bash', toolInput: { command: `rm ${file}` } });
  const { container } = render(
    <>
      <AttachmentTile type="text" name={file} mimeType="text/plain" />
      <Chip kind="file" label={file} />
      <TurnCard {...finished} defaultExpanded activities={[write, remove]} />
      <TerminalOutput command="ls" output={`10%\r\n${file}`} />
      <TerminalOutput command="grep" toolType="grep" output={`1:${file}`} />
    </>,
  );
  expect(container.textContent).not.toContain('\u202E');
  expect(container.textContent?.match(/billU\+202Efdp\.sh/g)).toHaveLength(7);
  expect(container.textContent).not.toContain('U+000D');
});

test('only the last response lets its plan be accepted', () => {
  const card = (isLastResponse: boolean) => (
    <TurnCard
      {...finished}
      activities={plans}
      isLastResponse={isLastResponse}
      onAcceptPlan={vi.fn()}
      onAcceptPlanWithCompact={vi.fn()}
    />
  );
  const plans = [row({ type: 'plan', content: 'Steps' })];
  const { rerender } = render(card(true));
  expect(screen.getByText('Accept Plan').closest('[inert]')).toBeNull();
  rerender(card(false));
  expect(screen.getByText('Accept Plan').closest('[inert]')).not.toBeNull();
});

test('a comment can be read until the next text is ready, also if it ends like a question in between', () => {
  const working = { turnId: 't', isComplete: false, isStreaming: true };
  const start = Date.now() - 1000;
  const arriving = (text: string, id = 'a') => ({ id, text, isStreaming: true, streamStartTime: start });
  const question = 'Shall I look at the tests before I change it?';
  const { rerender, container } = render(<TurnCard {...working} activities={[]} response={arriving('Shall I')} />);
  const card = () => container.querySelector('article');
  expect(card()).toBeNull();
  rerender(<TurnCard {...working} activities={[]} response={arriving(question)} />);
  const first = card();
  expect(first?.textContent).toContain('Shall I look');
  rerender(<TurnCard {...working} activities={[]} response={arriving(`${question} Yes`)} />);
  const comment = row({ type: 'intermediate', content: `${question} Yes.` });
  rerender(<TurnCard {...working} activities={[comment, row({ id: 'b', toolName: 'Read', status: 'running' })]} />);
  rerender(<TurnCard {...working} activities={[comment]} response={arriving('Now', 'c')} />);
  expect(card()).toBe(first);
  expect(first?.textContent).toContain(`${question} Yes.`);
});

test('the texts of a turn stand one below the other, and the answer stands alone when its conversation is opened again', () => {
  const start = Date.now() - 1000;
  const arriving = (text: string) => ({ id: text, text, isStreaming: true, streamStartTime: start });
  const comment = (content: string, isReasoning = false) =>
    row({ id: content, type: 'intermediate', content, isReasoning });
  const [first, short, reasoning] = [
    'Shall I look at the tests before I change it?',
    'Now.',
    'Hm, what would they want?',
  ];
  const rows = [comment(first), comment(reasoning, true), comment(short)];
  const steps: Partial<TurnCardProps>[] = [
    { response: arriving(first) },
    { activities: rows.slice(0, 1) },
    { activities: rows.slice(0, 2), response: arriving(short) }, // held back
    { activities: rows },
    { activities: rows, response: arriving('Done') }, // held back
    { activities: rows, response: { id: 'Done', text: 'Done.', isStreaming: false } },
  ];
  const card = (step?: Partial<TurnCardProps>, isComplete = false) => (
    <TurnCard turnId="t" isStreaming isComplete={isComplete} activities={[]} compactMode {...step} />
  );
  const { rerender, container, unmount } = render(card(steps[0]));
  const shown = steps.map((step) => {
    rerender(card(step));
    return [...container.querySelectorAll('section')].map(({ textContent }) => textContent?.trim());
  });
  expect(shown).toEqual([[first], [first], [first], [first, short], [first, short], [first, short, 'Done.']]);

  unmount();
  const reopened = (step?: Partial<TurnCardProps>) =>
    render(card(step, true)).container.querySelector('article')?.textContent?.trim();
  expect(reopened(steps.at(-1))).toBe('Done.');
  expect(reopened({ activities: rows })).toBeUndefined();
});

test('a comment in the full-screen view stays there when the next text arrives', async () => {
  const activities = [row({ type: 'intermediate', content: 'The cause.' })];
  const card = (response?: TurnCardProps['response']) => (
    <TurnCard turnId="t" isStreaming isComplete={false} activities={activities} response={response} />
  );
  const { rerender } = render(card({ id: 'a', text: 'The cause.', isStreaming: false }));
  fireEvent.click(screen.getByRole('button', { name: 'View Fullscreen' }));
  const view = await screen.findByRole('dialog');
  rerender(card({ id: 'b', text: 'Done.', isStreaming: false }));
  expect(view.textContent).toContain('The cause.');
});

test('a chip keeps its place when an edit request before it is hidden', () => {
  const request = '<edit_request>x</edit_request>\n';
  const content = `${request} Read [file:a.ts] now`;
  const badges: ContentBadge[] = [
    {
      type: 'file',
      label: 'a.ts',
      rawText: '',
      filePath: 'src/a.ts',
      start: content.indexOf('['),
      end: content.indexOf(']') + 1,
    },
    { type: 'context', label: 'Labels', rawText: request, start: 0, end: request.length },
  ];
  const onFileClick = vi.fn();
  const { container } = render(<UserMessageBubble content={content} badges={badges} onFileClick={onFileClick} />);
  expect(container.textContent).toBe('LabelsRead a.ts now');
  fireEvent.click(screen.getByRole('button'));
  expect(onFileClick).toHaveBeenCalledWith('src/a.ts');
});

test("HTML in a user's message is shown as text", () => {
  expect(render(<UserMessageBubble content="Is <b>this</b> bold? <!-- no -->" />).container.textContent).toBe(
    'Is <b>this</b> bold? <!-- no -->',
  );
});

test('a card whose source is not connected disables only its primary action', () => {
  const actions = [
    { label: 'Send', variant: 'primary', onClick: vi.fn() } as const,
    { label: 'Edit', variant: 'ghost', onClick: vi.fn() } as const,
  ];
  render(
    <ActionCard title="Mail" sourceConnected={false} actions={actions}>
      Hello
    </ActionCard>,
  );
  expect(screen.getAllByRole('button')).toMatchObject([
    { disabled: true, title: 'Source not connected' },
    { disabled: false },
  ]);
});

test("the window's buttons return when the last overlay closes", () => {
  const actions = { onSetTrafficLightsVisible: vi.fn() };
  const overlays = (count: number) => (
    <PlatformProvider actions={actions}>
      <FullscreenOverlayBase isOpen={count > 0} onClose={vi.fn()} />
      <FullscreenOverlayBase isOpen={count > 1} onClose={vi.fn()} />
    </PlatformProvider>
  );
  const { rerender } = render(overlays(2));
  rerender(overlays(1));
  expect(actions.onSetTrafficLightsVisible.mock.calls).toEqual([[false]]);
  rerender(overlays(0));
  expect(actions.onSetTrafficLightsVisible).toHaveBeenLastCalledWith(true);
});
