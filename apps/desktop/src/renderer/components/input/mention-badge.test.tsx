/*
 * Renders the badges first without and then with a remove callback, and checks which mention a
 * click reports and who else hears of it.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, test, vi } from 'vitest';
import { ActiveMentionBadges, type ParsedMention } from './mention-badge.tsx';

afterEach(cleanup);

/**
 * Both have the id "notes", so only the type tells them apart. The click below must therefore
 * report "source" along with the id.
 */
const mentions: ParsedMention[] = [
  { id: 'notes', type: 'skill', label: 'Take notes' },
  { id: 'notes', type: 'source', label: 'My notes' },
];

test('a mention can be removed only if there is a callback for it, and the click does not reach the elements around it', () => {
  const { rerender } = render(<ActiveMentionBadges mentions={mentions} />);
  expect(screen.queryByRole('button')).toBeNull();

  const onRemove = vi.fn<(id: string, type: string) => void>();
  const onClickAround = vi.fn<() => void>();
  rerender(
    <div role="presentation" onClick={onClickAround}>
      <ActiveMentionBadges mentions={mentions} onRemove={onRemove} />
    </div>,
  );
  fireEvent.click(screen.getByRole('button', { name: /My notes/ }));
  expect(onRemove.mock.calls).toEqual([['notes', 'source']]);
  expect(onClickAround).not.toHaveBeenCalled();
});
